/** A file of a download that consists of several. */
export interface MarketplaceInclude {
	url: string;
	size?: number | undefined;
	md5?: string | undefined;
}

export interface MarketplaceDownloadOption extends MarketplaceInclude {
	include?: Record<string, MarketplaceInclude>;
	/** Including the dot. */
	extension?: string | undefined;
}

/** A search result. With `downloadOptions`, it contains all details. */
export interface MarketplaceAsset {
	id: string;
	name: string;
	thumbnailUrl?: string | undefined;
	description?: string | undefined;
	author?: string | undefined;
	license?: string | undefined;
	tags?: string[] | undefined;
	/** The asset's page on the service's website. */
	marketplaceUrl?: string | undefined;
	marketplaceActionLabel?: string | undefined;
	isDownloadable?: boolean | undefined;
	/** Why some of these details are missing. */
	problem?: string;
	/** Quality → file type → what to download. */
	downloadOptions?: Record<string, Record<string, MarketplaceDownloadOption>>;
}

export interface MarketplaceDownloadFile extends MarketplaceInclude {
	/** Relative to the asset's folder. */
	path: string;
	/** An archive, which is unpacked into its own folder. */
	extract?: boolean;
}

export type FilterValue = string | boolean | number | string[] | undefined;
export type MarketplaceFilters = Record<string, FilterValue>;

export interface MarketplaceSearchFilter {
	id: string;
	label: string;
	type: "select" | "boolean" | "number" | "multi-select";
	options?: { label: string; value: string }[];
	defaultValue?: FilterValue;
	min?: number;
	step?: number;
	placeholder?: string;
}

export interface MarketplaceSearchResult {
	assets: MarketplaceAsset[];
	/** Undefined when the service doesn't say. */
	totalCount?: number | undefined;
	/** Undefined on the last page. */
	nextPageToken?: string | undefined;
}

export interface MarketplaceDownloadProgress {
	/** From 0 to 100. */
	progress?: number;
	loaded?: number;
	total?: number;
	/** Bytes per second. */
	speed?: number;
	/** The step after the downloads. */
	extraStatus?: string;
}
