import { asList, asRecord, isAssetId, numberOf, pick, readEach, textOf } from "../answers.ts";
import { MarketplaceProvider, type SettingsStore, type Web } from "../provider.ts";
import type {
	MarketplaceAsset,
	MarketplaceDownloadFile,
	MarketplaceFilters,
	MarketplaceSearchFilter,
	MarketplaceSearchResult,
} from "../records.ts";

const service = "Sketchfab";
export const callbackAddress = "http://localhost:9542/sketchfab/callback";

const switches = { downloadable: "Downloadable", animated: "Animated", staffpicked: "Staff Picked" };
const orders = { Relevance: "", "Most Likes": "-likeCount", "Most Views": "-viewCount", Newest: "-publishedAt" };
const counts = { minFaceCount: ["Min Faces", "min_face_count"], maxFaceCount: ["Max Faces", "max_face_count"] } as const;
const lists = { categories: ["Categories", "e.g. art-abstract, vehicles-cars"], tags: ["Tags", "e.g. game-ready, pbr"] } as const;

/** What signing in needs of the window. */
export interface SignInWindow {
	/** Fails when nobody could hear the answer. */
	listen(): Promise<void>;
	openUrl(url: string): void;
}

export interface SignInOptions {
	clientId: string;
	/** The web site on which the user signs in. */
	site: string;
	window: SignInWindow;
}

/** Free and paid models. Their files are for those who have signed in. */
export class SketchfabProvider extends MarketplaceProvider {
	readonly id = "sketchfab";
	readonly title = service;
	/** Of the sign-in that is under way. */
	private _pendingState: string | null = null;

	constructor(
		web: Web,
		address: string,
		store: SettingsStore,
		private readonly _signIn: SignInOptions,
	) {
		super(web, address, store);
	}

	override getSearchFilters(): MarketplaceSearchFilter[] {
		return [
			...Object.entries(switches).map(([id, label]) => ({ id, label, type: "boolean" as const, defaultValue: id === "downloadable" })),
			{
				id: "sortBy",
				label: "Sort By",
				type: "select",
				options: Object.entries(orders).map(([label, value]) => ({ label, value })),
				defaultValue: "",
			},
			...Object.entries(counts).map(([id, [label]]) => ({ id, label, type: "number" as const, min: 0, step: 100 })),
			...Object.entries(lists).map(([id, [label, placeholder]]) => ({ id, label, type: "multi-select" as const, placeholder })),
		];
	}

	async search(query: string, pageToken?: string, filters: MarketplaceFilters = {}): Promise<MarketplaceSearchResult> {
		const flags = Object.keys(switches).map((name) => [name, filters[name] === true ? "true" : undefined]);
		const faces = Object.entries(counts).map(([name, [, key]]) => [key, numberOf(filters[name])]);
		const joined = Object.keys(lists).map((name) => {
			const list = filters[name];
			return [name, Array.isArray(list) && list.length > 0 ? list.join(",") : undefined];
		});
		const answer = asRecord(
			await this.web.getJson(
				this.url("/v3/search", {
					type: "models",
					q: query,
					cursor: pageToken,
					...Object.fromEntries(flags),
					sort_by: textOf(filters["sortBy"]),
					...Object.fromEntries(faces),
					...Object.fromEntries(joined),
				}),
			),
			service,
		);
		const rows = asList(answer["results"], service, "results");
		const assets = readEach(rows, (row) => (isAssetId(pick(row, "uid")) ? this._describe(row) : null));
		const nextPageToken = textOf(pick(answer, "cursors", "next"));
		const offset = pageToken === undefined ? 0 : /^\d+$/.test(pageToken) ? Number(pageToken) : null;
		return { assets, nextPageToken, totalCount: nextPageToken || offset === null ? undefined : offset + rows.length };
	}

	private _describe(model: unknown): MarketplaceAsset {
		const images = pick(model, "thumbnails", "images");
		const widest = (Array.isArray(images) ? images : []).reduce<unknown>(
			(widest, image) => ((numberOf(pick(image, "width")) ?? 0) > (numberOf(pick(widest, "width")) ?? 0) ? image : widest),
			pick(images, 0),
		);
		const tags = pick(model, "tags");
		const isDownloadable = pick(model, "isDownloadable") !== false;
		const id = String(pick(model, "uid"));
		return {
			id,
			name: textOf(pick(model, "name")) ?? id,
			thumbnailUrl: textOf(pick(widest, "url")),
			description: textOf(pick(model, "description")),
			author: textOf(pick(model, "user", "displayName")),
			license: textOf(pick(model, "license", "label")) ?? "Unknown",
			tags: (Array.isArray(tags) ? tags : []).flatMap((tag) => textOf(pick(tag, "name")) ?? []),
			marketplaceUrl: textOf(pick(model, "viewerUrl")),
			marketplaceActionLabel: isDownloadable ? "Open In Marketplace" : "View / Buy",
			isDownloadable,
		};
	}

	async getAssetDetails(assetId: string): Promise<MarketplaceAsset> {
		const path = `/v3/models/${encodeURIComponent(assetId)}`;
		const model = asRecord(await this.web.getJson(this.url(path)), service);
		const details = { ...this._describe(model), id: assetId };
		const token = this._token;
		if (!token) {
			return { ...details, downloadOptions: {} };
		}
		try {
			const links = await this.web.getJson(this.url(`${path}/download`), { Authorization: `Bearer ${token}` });
			const options = Object.entries({ gltf: ".zip", usdz: ".usdz" }).flatMap(([type, extension]) => {
				const url = textOf(pick(links, type, "url"));
				return url ? [[type, { url, size: numberOf(pick(links, type, "size")), md5: "", include: {}, extension }] as const] : [];
			});
			return { ...details, downloadOptions: options.length > 0 ? { Default: Object.fromEntries(options) } : {} };
		} catch (error) {
			console.error(`Failed to fetch download links for Sketchfab asset ${assetId}: ${(error as Error).message}`);
			return { ...details, downloadOptions: {} };
		}
	}

	getFilesToDownload({ id, downloadOptions }: MarketplaceAsset, quality: string, type: string): MarketplaceDownloadFile[] {
		const option = downloadOptions?.[quality]?.[type];
		return option
			? [{ url: option.url, size: option.size, path: `${id}_${quality}_${type}${option.extension}`, extract: option.extension === ".zip" }]
			: [];
	}

	// ── Signing in ──

	private get _token(): string | undefined {
		return textOf(this.getSettings()["token"]);
	}

	get isAuthenticated(): boolean {
		return this._token !== undefined;
	}

	/** The answer comes by `finishSignIn`. */
	async login(): Promise<void> {
		const { clientId, site, window } = this._signIn;
		if (!clientId) {
			throw new Error("This copy of the editor has no identifier for Sketchfab, so nobody can sign in with it.");
		}
		this._pendingState = [...crypto.getRandomValues(new Uint8Array(16))].map((byte) => byte.toString(16).padStart(2, "0")).join("");
		await window.listen();
		const query = new URLSearchParams({
			state: this._pendingState,
			response_type: "token",
			client_id: clientId,
			redirect_uri: callbackAddress,
		});
		window.openUrl(`${site}/oauth2/authorize/?${query}`);
	}

	/** `address`: where the browser came back to. Fails with the reason. */
	finishSignIn(address: string): void {
		const state = this._pendingState;
		this._pendingState = null;
		const fragment = address.split("#")[1];
		if (fragment === undefined) {
			throw new Error("Invalid OAuth callback: missing hash payload.");
		}
		const answer = new URLSearchParams(fragment);
		if (answer.has("error")) {
			throw new Error(`Sketchfab OAuth failed: ${answer.get("error_description") ?? "OAuth authorization failed."}`);
		}
		if (state === null || answer.get("state") !== state) {
			throw new Error("Sketchfab OAuth failed: invalid state.");
		}
		const token = answer.get("access_token");
		if (!token) {
			throw new Error("Sketchfab OAuth failed: missing access token.");
		}
		this.onSettingChanged("token", token);
	}
}
