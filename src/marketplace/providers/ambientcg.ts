/*
 * Turns the answers of an asset service into marketplace records, and a chosen download into a
 * file to fetch. A search keeps the data of its rows in `_known`, and details are described from
 * there, with a new lookup only for ids that aren't in it. Details then ask for each download
 * choice separately. `getFilesToDownload` relies on the options collected that way, so it returns
 * nothing for an asset taken straight from a search.
 */
import { isRecord } from "../../kinds/files/unread-values.ts";
import { type Answer, asList, asRecord, isAssetId, listOf, numberOf, pick, readAssets, textOf } from "../answers.ts";
import { MarketplaceProvider } from "../provider.ts";
import type {
	MarketplaceAsset,
	MarketplaceDownloadFile,
	MarketplaceDownloadOption,
	MarketplaceFilters,
	MarketplaceSearchFilter,
	MarketplaceSearchResult,
} from "../records.ts";

const service = "ambientCG";
const pageSize = 100;
const types = { Any: "", Material: "Material", HDRI: "HDRI", "3D Model": "3DModel", Decal: "Decal" };

/** Materials, panoramas, models and decals in the public domain, most of them as archives. */
export class AmbientCGProvider extends MarketplaceProvider {
	readonly id = "ambientcg";
	readonly title = service;
	/** The results of earlier searches: details are shown from them at first. */
	private readonly _known = new Map<string, Answer>();

	override getSearchFilters(): MarketplaceSearchFilter[] {
		const options = Object.entries(types).map(([label, value]) => ({ label, value }));
		return [{ id: "type", label: "Asset Type", type: "select", options, defaultValue: "" }];
	}

	async search(query: string, pageToken = "0", { type }: MarketplaceFilters = {}): Promise<MarketplaceSearchResult> {
		// A token that isn't a number starts at the first page.
		const offset = Number.parseInt(pageToken, 10) || 0;
		const rows = await this._list({ q: query, offset, type: textOf(type) });
		const assets = readAssets(rows, service, "id", (row) => {
			const [id, data] = [pick(row, "id"), pick(row, "data")];
			if (!isAssetId(id) || !isRecord(data)) {
				return null;
			}
			this._known.set(id, data);
			return this._describe(id, data, "256");
		});
		// A full page means that more may follow: 100 rows at offset 200 give the token "300",
		// while 40 rows end the list with a total of 240. The raw rows are counted, because a row
		// that `readAssets` leaves out would make a full page look like the last.
		return rows.length === pageSize ? { assets, nextPageToken: String(offset + pageSize) } : { assets, totalCount: offset + rows.length };
	}

	private async _list(query: Record<string, string | number | undefined>): Promise<unknown[]> {
		const answer = asRecord(await this._ask("/api/af/asset_list", query), service);
		return asList(answer["assets"], service, "assets");
	}

	private _describe(id: string, data: Answer, size: string): MarketplaceAsset {
		const images = pick(data, "preview_image_thumbnail", "uris");
		return {
			id,
			name: textOf(pick(data, "text", "title")) ?? id,
			thumbnailUrl: this._readLink(pick(images, size)) ?? this._readLink(pick(images, "0")),
			description: textOf(pick(data, "text", "description")),
			author: service,
			license: "CC0",
		};
	}

	private async _find(assetId: string): Promise<Answer> {
		const known = this._known.get(assetId);
		if (known) {
			return known;
		}
		// The id is sent as a search text, so other assets may be in the answer too. Only an exact
		// match counts.
		const data = pick(
			(await this._list({ q: assetId })).find((row) => pick(row, "id") === assetId),
			"data",
		);
		if (!isRecord(data)) {
			throw new Error(`Asset not found: ${assetId}`);
		}
		this._known.set(assetId, data);
		return data;
	}

	async getAssetDetails(assetId: string): Promise<MarketplaceAsset> {
		const data = await this._find(assetId);
		const parameters = listOf(pick(data, "implementation_list_query", "parameters"));
		const attribute = parameters.find((parameter) => pick(parameter, "id") === "attribute");
		const values = listOf(pick(attribute, "choices")).flatMap((choice) => textOf(pick(choice, "value")) ?? []);
		// The requests run at once, and `Promise.all` keeps their order, so `values[index]` below
		// belongs to its option. If one request fails, the details fail as a whole.
		const found = await Promise.all(values.map((value) => this._getOption(assetId, value)));
		const downloadOptions: NonNullable<MarketplaceAsset["downloadOptions"]> = {};
		for (const [index, option] of found.entries()) {
			if (option) {
				// "4K-JPG" becomes quality "4K" and type "JPG". A value without a hyphen is a
				// quality of type "ZIP".
				const [quality = "", type = "ZIP"] = values[index]!.split("-"); // an option for each value
				downloadOptions[quality] = { ...downloadOptions[quality], [type]: option };
			}
		}
		return { ...this._describe(assetId, data, "512"), downloadOptions };
	}

	private async _getOption(id: string, attribute: string): Promise<MarketplaceDownloadOption | null> {
		const answer = asRecord(await this._ask("/api/af/implementation_list", { id, attribute }), service);
		// The first match wins. "_LOOSE" must end the id, while the others may stand anywhere in
		// it.
		const implementation = asList(answer["implementations"], service, "implementations").find((implementation) =>
			/_LOOSE$|ZIP|EXR|USDZ/.test(String(pick(implementation, "id"))),
		);
		const data = pick(implementation, "components", 0, "data");
		const url = this._readLink(pick(data, "fetch.download", "download_query", "uri"));
		// Without a usable link there is no option, and `getAssetDetails` leaves this choice out.
		return url ? { url, size: numberOf(pick(data, "store", "bytes")), extension: textOf(pick(data, "format", "extension")) } : null;
	}

	getFilesToDownload({ id, downloadOptions }: MarketplaceAsset, quality: string, type: string): MarketplaceDownloadFile[] {
		const option = downloadOptions?.[quality]?.[type];
		if (!option) {
			return [];
		}
		// An empty extension falls back as well. Only zip files are marked for extraction,
		// whatever the case of their extension.
		const extension = option.extension || (type === "USDZ" ? ".usdz" : ".zip");
		const { url, size } = option;
		return [{ url, size, path: `${id}_${quality}_${type}${extension}`, extract: extension.toLowerCase() === ".zip" }];
	}
}
