import type {
	MarketplaceAsset,
	MarketplaceDownloadFile,
	MarketplaceDownloadProgress,
	MarketplaceFilters,
	MarketplaceSearchFilter,
	MarketplaceSearchResult,
} from "./records.ts";

/** How providers reach their services. */
export interface Web {
	getJson(url: string, headers?: Record<string, string>): Promise<unknown>;
}

type DownloadListener = (assetId: string, progress: MarketplaceDownloadProgress) => void;
type SettingsListener = (id: string, value: unknown) => void;

/** Where a provider keeps what the user has decided. */
export interface SettingsStore {
	read(providerId: string): Record<string, unknown>;
	write(providerId: string, settings: Record<string, unknown>): void;
}

/**
 * A service of assets: its requests, and what its answers mean. To add one, write such a class in providers/ and add its line in
 * registry.ts.
 */
export abstract class MarketplaceProvider {
	abstract readonly id: string;
	abstract readonly title: string;

	/** What its terms of use want to stand near the results. */
	readonly credit: string | null = null;

	/** What may still be stopped, by the id of its asset. */
	readonly downloads = new Map<string, AbortController>();
	private readonly _downloadListeners: DownloadListener[] = [];
	private readonly _settingsListeners: SettingsListener[] = [];
	private _settings: Record<string, unknown> | null = null;

	constructor(
		protected readonly web: Web,
		/** Without a slash at its end. */
		protected readonly address: string,
		private readonly _store: SettingsStore,
	) {}

	/** Fails with what the user reads. */
	abstract search(query: string, pageToken?: string, filters?: MarketplaceFilters): Promise<MarketplaceSearchResult>;
	abstract getAssetDetails(assetId: string): Promise<MarketplaceAsset>;
	abstract getFilesToDownload(asset: MarketplaceAsset, quality: string, type: string): MarketplaceDownloadFile[];

	getSearchFilters(): MarketplaceSearchFilter[] {
		return [];
	}

	get defaultFilters(): MarketplaceFilters {
		return Object.fromEntries(this.getSearchFilters().map(({ id, defaultValue }) => [id, defaultValue]));
	}

	protected url(path: string, query: Record<string, string | number | boolean | undefined> = {}): string {
		const given = Object.entries(query).filter((entry): entry is [string, string] => entry[1] !== undefined);
		const text = new URLSearchParams(given).toString();
		return `${this.address}${path}${text && `?${text}`}`;
	}

	// ── Settings ──

	getSettings(): Record<string, unknown> {
		this._settings ??= this._store.read(this.id);
		return this._settings;
	}

	onSettingChanged(id: string, value: unknown): void {
		this._settings = { ...this.getSettings(), [id]: value };
		this._store.write(this.id, this._settings);
		for (const listener of [...this._settingsListeners]) {
			listener(id, value);
		}
	}

	/** The result ends it. */
	onSettingsChanged(listener: SettingsListener): () => void {
		return join(this._settingsListeners, listener);
	}

	// ── Downloads ──

	registerDownloadListener(listener: DownloadListener): () => void {
		return join(this._downloadListeners, listener);
	}

	tellProgress(assetId: string, progress: MarketplaceDownloadProgress): void {
		for (const listener of [...this._downloadListeners]) {
			listener(assetId, progress);
		}
	}

	abortDownload(assetId: string): void {
		this.downloads.get(assetId)?.abort();
	}
}

function join<T>(list: T[], item: T): () => void {
	list.push(item);
	return () => {
		const index = list.indexOf(item);
		if (index >= 0) {
			list.splice(index, 1);
		}
	};
}
