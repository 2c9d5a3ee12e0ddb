import { readWebUrl } from "../tools/web/tasks.ts";
import { entriesOf } from "./answers.ts";
import type {
	MarketplaceAsset,
	MarketplaceDownloadFile,
	MarketplaceDownloadProgress,
	MarketplaceFilters,
	MarketplaceSearchFilter,
	MarketplaceSearchResult,
} from "./records.ts";

type DownloadListener = (assetId: string, progress: MarketplaceDownloadProgress) => void;
type SettingsListener = (id: string, value: unknown) => void;

/** What providers need of their window. Without one they are tried in Node. */
export interface ProviderContext {
	getJson(url: string, headers?: Record<string, string>): Promise<unknown>;
	/** Of the installation, by name, without a slash at their ends. One that it doesn't know is missing. */
	urls: Record<string, string>;
	/** What the user has decided, by provider. */
	settings: { read(providerId: string): Record<string, unknown>; write(providerId: string, settings: Record<string, unknown>): void };
	signIn: {
		/** How services know this application. */
		clientIds: Record<string, string>;
		/** For the one answer that holds this state. Fails when nobody could hear it. */
		listen(state: string): Promise<void>;
		openUrl(url: string): void;
	};
}

/** Whoever starts the editor can have written them. What can't be read is missing: it stops no project from opening. */
export function readServiceUrls(text = ""): Record<string, string> {
	const isText = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === "string";
	try {
		return Object.fromEntries(entriesOf(JSON.parse(text)).filter(isText));
	} catch {
		return {};
	}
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

	constructor(protected readonly _context: ProviderContext) {}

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

	// ── Signing in, where the service wants it ──

	get isAuthenticated(): boolean {
		return false;
	}

	/** The answer comes by `finishSignIn`. */
	login?(): Promise<void>;
	/** `url`: where the browser came back to. Fails with the reason. */
	finishSignIn?(url: string): void;

	// ── The service ──

	protected _getServiceUrl(name: string = this.id): string {
		const url = this._context.urls[name];
		if (!url) {
			throw new Error(`${this.title} is not available: the environment variable MARKETPLACES has no URL for it`);
		}
		return url;
	}

	protected async _ask(
		path: string,
		query: Record<string, string | number | boolean | undefined> = {},
		headers?: Record<string, string>,
	): Promise<unknown> {
		const url = this._getServiceUrl();
		const given = Object.entries(query).filter((entry): entry is [string, string] => entry[1] !== undefined);
		const text = new URLSearchParams(given).toString();
		try {
			return await this._context.getJson(`${url}${path}${text && `?${text}`}`, headers);
		} catch (error) {
			throw new Error(`${this.title} is not available: ${(error as Error).message}`, { cause: error }); // requests fail with nothing else
		}
	}

	/** A URL that an answer names. Nothing when it is none, or leads where this service has no business. */
	protected _readLink(value: unknown): string | undefined {
		return (typeof value === "string" && readWebUrl(value, this._context.urls[this.id])?.href) || undefined;
	}

	// ── Settings ──

	getSettings(): Record<string, unknown> {
		this._settings ??= this._context.settings.read(this.id);
		return this._settings;
	}

	onSettingChanged(id: string, value: unknown): void {
		this._settings = { ...this.getSettings(), [id]: value };
		this._context.settings.write(this.id, this._settings);
		this._tellSetting(id);
	}

	/** Another window has changed them. */
	readSettingsAnew(): void {
		const before = this.getSettings();
		this._settings = null;
		const now = this.getSettings();
		for (const id of Object.keys({ ...before, ...now }).filter((id) => before[id] !== now[id])) {
			this._tellSetting(id);
		}
	}

	private _tellSetting(id: string): void {
		for (const listener of [...this._settingsListeners]) {
			listener(id, this.getSettings()[id]);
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
		this.downloads.get(assetId)?.abort(new Error(abortedMessage));
	}
}

export const abortedMessage = "Download aborted by user.";

/** Returns a function to leave. */
function join<T>(list: T[], item: T): () => void {
	list.push(item);
	return () => {
		const index = list.indexOf(item);
		if (index >= 0) {
			list.splice(index, 1);
		}
	};
}
