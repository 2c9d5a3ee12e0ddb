/*
 * Turns Sketchfab's answers into asset records and signs users in through their browser. `search`
 * and `getAssetDetails` both describe models with `_describe`, but only the details ask for
 * download links, and only with a token. `getFilesToDownload` works from those details without
 * another request. `login` has to come before `finishSignIn`, because it sets the state that the
 * callback must repeat. The token then lives in the settings, from which `_token` reads it anew
 * each time.
 */
import { asList, asRecord, isAssetId, listOf, numberOf, pick, readAssets, textOf } from "../answers.ts";
import { MarketplaceProvider } from "../provider.ts";
import type {
	MarketplaceAsset,
	MarketplaceDownloadFile,
	MarketplaceDownloadOption,
	MarketplaceFilters,
	MarketplaceSearchFilter,
	MarketplaceSearchResult,
} from "../records.ts";

const service = "Sketchfab";
const callbackUrl = "http://localhost:9542/sketchfab/callback";

/**
 * The keys are ids of filters and also names of request parameters, so renaming one changes what
 * is sent.
 */
const switches = { downloadable: "Downloadable", animated: "Animated", staffpicked: "Staff Picked" };
const orders = { Relevance: "", "Most Likes": "-likeCount", "Most Views": "-viewCount", Newest: "-publishedAt" };
/**
 * Filter id → its label and the name of the request parameter.
 */
const counts = { minFaceCount: ["Min Faces", "min_face_count"], maxFaceCount: ["Max Faces", "max_face_count"] } as const;
const lists = { categories: ["Categories", "e.g. art-abstract, vehicles-cars"], tags: ["Tags", "e.g. game-ready, pbr"] } as const;

/** The widest image; of several, the first. */
function findWidest(images: unknown[]): unknown {
	const widthOf = (image: unknown) => numberOf(pick(image, "width")) ?? 0;
	// Only a wider image replaces the current one, so widths of 200, 800 and 800 select the
	// second. The start value keeps `reduce` from throwing on an empty list, which gives
	// undefined.
	return images.reduce((widest, image) => (widthOf(image) > widthOf(widest) ? image : widest), images[0]);
}

/** Free and paid models. Downloads require a sign-in. */
export class SketchfabProvider extends MarketplaceProvider {
	readonly id = "sketchfab";
	readonly title = service;
	/** The state of the pending sign-in. */
	private _pendingState: string | null = null;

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
		// Only `true` is sent. A switch that is off doesn't restrict the search, so `animated:
		// false` still finds animated models.
		const flags = Object.keys(switches).map((name) => [name, filters[name] === true ? "true" : undefined]);
		const faces = Object.entries(counts).map(([name, [, key]]) => [key, numberOf(filters[name])]);
		// An empty list joins to an empty text, which becomes undefined so that the parameter is
		// left out.
		const joined = Object.keys(lists).map((name) => [name, listOf(filters[name]).join(",") || undefined]);
		const answer = asRecord(
			await this._ask("/v3/search", {
				type: "models",
				q: query,
				cursor: pageToken,
				...Object.fromEntries(flags),
				sort_by: textOf(filters["sortBy"]),
				...Object.fromEntries(faces),
				...Object.fromEntries(joined),
			}),
			service,
		);
		const rows = asList(answer["results"], service, "results");
		// A row without a usable id gives null and is dropped; its neighbours stay.
		const assets = readAssets(rows, service, "uid", (row) => {
			const id = pick(row, "uid");
			return isAssetId(id) ? this._describe(id, row, findWidest) : null;
		});
		const nextPageToken = textOf(pick(answer, "cursors", "next"));
		// The first page starts at 0 and a token of digits is a position. Other tokens don't tell
		// how many rows came before, hence null.
		const offset = pageToken === undefined ? 0 : /^\d+$/.test(pageToken) ? Number(pageToken) : null;
		// A total is only known on the last page: token "24" and one row make 25. Unreadable rows
		// count too, as the service lists them.
		return { assets, nextPageToken, totalCount: nextPageToken || offset === null ? undefined : offset + rows.length };
	}

	/** `findImage` selects one of the model's images. By default, the first one is used. */
	private _describe(id: string, model: unknown, findImage: (images: unknown[]) => unknown): MarketplaceAsset {
		const images = listOf(pick(model, "thumbnails", "images"));
		// Only an explicit false counts; a model that doesn't say is taken as downloadable.
		const isDownloadable = pick(model, "isDownloadable") !== false;
		// If the selected image is missing or has no usable link, the first image stands in. Tags
		// without a name vanish in `flatMap`.
		return {
			id,
			name: textOf(pick(model, "name")) ?? id,
			thumbnailUrl: this._readLink(pick(findImage(images), "url")) ?? this._readLink(pick(images, 0, "url")),
			description: textOf(pick(model, "description")),
			author: textOf(pick(model, "user", "displayName")),
			license: textOf(pick(model, "license", "label")) ?? "Unknown",
			tags: listOf(pick(model, "tags")).flatMap((tag) => textOf(pick(tag, "name")) ?? []),
			marketplaceUrl: this._readLink(pick(model, "viewerUrl")),
			marketplaceActionLabel: isDownloadable ? "Open In Marketplace" : "View / Buy",
			isDownloadable,
		};
	}

	async getAssetDetails(assetId: string): Promise<MarketplaceAsset> {
		const path = `/v3/models/${encodeURIComponent(assetId)}`;
		const model = asRecord(await this._ask(path), service);
		// Details show the fourth image; with fewer than four, `_describe` falls back to the
		// first.
		const details = this._describe(assetId, model, (images) => images[3]);
		const token = this._token;
		if (!token) {
			return { ...details, downloadOptions: {} };
		}
		// A failure here costs only the links: the details are still returned, with the reason in
		// `problem`. A failed request for the model itself rejects.
		try {
			const links = await this._ask(`${path}/download`, {}, { Authorization: `Bearer ${token}` });
			return { ...details, downloadOptions: this._readLinks(links) };
		} catch (error) {
			const problem = `Failed to fetch download links for Sketchfab asset ${assetId}: ${(error as Error).message}`;
			return { ...details, downloadOptions: {}, problem };
		}
	}

	private _readLinks(links: unknown): NonNullable<MarketplaceAsset["downloadOptions"]> {
		const options: Record<string, MarketplaceDownloadOption> = {};
		for (const [type, extension] of Object.entries({ gltf: ".zip", usdz: ".usdz" })) {
			const url = this._readLink(pick(links, type, "url"));
			if (url) {
				options[type] = { url, size: numberOf(pick(links, type, "size")), extension };
			}
		}
		// Without a usable link the result is empty, rather than a quality with nothing to choose.
		return Object.keys(options).length > 0 ? { Default: options } : {};
	}

	/**
	 * For the id "chair", "Default" and "gltf" give "chair_Default_gltf.zip", which is unpacked. A
	 * choice that isn't offered gives an empty list.
	 */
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

	/**
	 * Tells that a token is stored, not that the service still accepts it.
	 */
	override get isAuthenticated(): boolean {
		return this._token !== undefined;
	}

	/**
	 * Resolves once the page is opened; the token arrives later through `finishSignIn`. Another
	 * call replaces the state, so the callback of an earlier page is then refused.
	 */
	override async login(): Promise<void> {
		const { clientIds, listen, openUrl } = this._context.signIn;
		const clientId = clientIds[this.id];
		if (!clientId) {
			throw new Error(
				"Sketchfab OAuth is not configured: missing SKETCHFAB_CLIENT_ID. Download models on their pages, and drop the files on the assets.",
			);
		}
		const site = this._getServiceUrl("sketchfabSite");
		// 16 random bytes become 32 hex digits; the padding turns 7 into "07".
		this._pendingState = [...crypto.getRandomValues(new Uint8Array(16))].map((byte) => byte.toString(16).padStart(2, "0")).join("");
		// The listener must run before the page opens, or a quick callback would find nobody.
		await listen(this._pendingState);
		const query = new URLSearchParams({
			state: this._pendingState,
			response_type: "token",
			client_id: clientId,
			redirect_uri: callbackUrl,
		});
		openUrl(`${site}/oauth2/authorize/?${query}`);
	}

	override finishSignIn(url: string): void {
		const state = this._pendingState;
		// Cleared before any check, so a callback uses up the state even if it fails.
		this._pendingState = null;
		const fragment = url.split("#")[1];
		if (fragment === undefined) {
			throw new Error("Invalid OAuth callback: missing hash payload.");
		}
		const answer = new URLSearchParams(fragment);
		if (answer.has("error")) {
			throw new Error(`Sketchfab OAuth failed: ${answer.get("error_description") ?? "OAuth authorization failed."}`);
		}
		// Without the check for null, a callback lacking a state would match when no sign-in is
		// pending, as both would be null.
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
