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

/** What providers need from their window. Tests can replace it. */
export interface ProviderContext {
	getJson(url: string, headers?: Record<string, string>): Promise<unknown>;
	/** The service URLs of this installation, by name, without a trailing slash. Services that aren't configured are missing. */
	urls: Record<string, string>;
	/** The user's settings for each provider. */
	settings: { read(providerId: string): Record<string, unknown>; write(providerId: string, settings: Record<string, unknown>): void };
	signIn: {
		/** The ids by which services know this application. */
		clientIds: Record<string, string>;
		/** Waits for the one answer that contains this state. Fails when the answer couldn't be received. */
		listen(state: string): Promise<void>;
		openUrl(url: string): void;
	};
}

/** The text may come from an environment variable. Invalid entries are ignored, so that projects can still be opened. */
export function readServiceUrls(text = ""): Record<string, string> {
	const isText = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === "string";
	try {
		return Object.fromEntries(entriesOf(JSON.parse(text)).filter(isText));
	} catch {
		return {};
	}
}

/**
 * An asset service: its requests, and how to read its answers. To add one, write such a class in providers/ and add a line for it
 * in registry.ts.
 */
export abstract class MarketplaceProvider {
	abstract readonly id: string;
	abstract readonly title: string;

	/** A notice that its terms of use require near the results. */
	readonly credit: string | null = null;

	/** Downloads that can still be cancelled, by the id of the asset. */
	readonly downloads = new Map<string, AbortController>();
	private readonly _downloadListeners: DownloadListener[] = [];
	private readonly _settingsListeners: SettingsListener[] = [];
	private _settings: Record<string, unknown> | null = null;

	constructor(protected readonly _context: ProviderContext) {}

	/** Fails with a message for the user. */
	abstract search(query: string, pageToken?: string, filters?: MarketplaceFilters): Promise<MarketplaceSearchResult>;
	abstract getAssetDetails(assetId: string): Promise<MarketplaceAsset>;
	abstract getFilesToDownload(asset: MarketplaceAsset, quality: string, type: string): MarketplaceDownloadFile[];

	getSearchFilters(): MarketplaceSearchFilter[] {
		return [];
	}

	get defaultFilters(): MarketplaceFilters {
		return Object.fromEntries(this.getSearchFilters().map(({ id, defaultValue }) => [id, defaultValue]));
	}

	// ── Signing in, for services that require it ──

	get isAuthenticated(): boolean {
		return false;
	}

	/** The answer is passed to `finishSignIn`. */
	login?(): Promise<void>;
	/** `url`: the callback URL with the service's answer. Fails with the reason. */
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
			throw new Error(`${this.title} is not available: ${(error as Error).message}`, { cause: error }); // always an Error
		}
	}

	/** A URL from an answer. Undefined when it is invalid, or leads to a host that this service may not use. */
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

	/** Called when another window has changed the settings. */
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

	/** Returns a function that removes the listener. */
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

/** Returns a function that removes the item. */
function join<T>(list: T[], item: T): () => void {
	list.push(item);
	return () => {
		const index = list.indexOf(item);
		if (index >= 0) {
			list.splice(index, 1);
		}
	};
}
