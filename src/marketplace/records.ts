/** A file of a choice that consists of several. */
export interface MarketplaceInclude {
	url: string;
	size?: number | undefined;
	md5?: string | undefined;
}

export interface MarketplaceDownloadOption extends MarketplaceInclude {
	include?: Record<string, MarketplaceInclude>;
	/** With its dot. */
	extension?: string | undefined;
}

/** A row of a search, or its details once `downloadOptions` is there. */
export interface MarketplaceAsset {
	id: string;
	name: string;
	thumbnailUrl?: string | undefined;
	description?: string | undefined;
	author?: string | undefined;
	license?: string | undefined;
	tags?: string[] | undefined;
	/** Its page on the service. */
	marketplaceUrl?: string | undefined;
	marketplaceActionLabel?: string | undefined;
	isDownloadable?: boolean | undefined;
	/** Why something is missing from these details. */
	problem?: string;
	/** Quality → file type → what to load. */
	downloadOptions?: Record<string, Record<string, MarketplaceDownloadOption>>;
}

export interface MarketplaceDownloadFile extends MarketplaceInclude {
	/** Relative to the asset's folder. */
	path: string;
	/** An archive, unpacked beside itself. */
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
	/** Absent when the service doesn't say. */
	totalCount?: number | undefined;
	/** Absent on the last page. */
	nextPageToken?: string | undefined;
}

export interface MarketplaceDownloadProgress {
	/** From 0 to 100. */
	progress?: number;
	loaded?: number;
	total?: number;
	/** Bytes a second. */
	speed?: number;
	/** What happens after the downloads. */
	extraStatus?: string;
}
