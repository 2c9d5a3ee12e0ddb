/*
 * Reads a service that answers with all assets of one kind at once, so queries are matched and
 * pages are cut here. Details join two answers, one about the asset and one about its files, which
 * `_readOptions` sorts by quality and type. An option has one of two shapes: a main file with the
 * files it includes, or a set of texture maps without a main file. `getFilesToDownload` handles
 * each shape in its own way.
 */
import { isRecord } from "../../kinds/files/unread-values.ts";
import { toFilePath } from "../../tools/assets/file-name.ts";
import {
	type Answer,
	asRecord,
	entriesOf,
	fileNameOf,
	isAssetId,
	namesOf,
	numberOf,
	pick,
	readAssets,
	textOf,
	textsOf,
} from "../answers.ts";
import { MarketplaceProvider } from "../provider.ts";
import type {
	MarketplaceAsset,
	MarketplaceDownloadFile,
	MarketplaceDownloadOption,
	MarketplaceFilters,
	MarketplaceInclude,
	MarketplaceSearchFilter,
	MarketplaceSearchResult,
} from "../records.ts";

const service = "Poly Haven";
const pageSize = 20;
const qualities = ["1k", "2k", "4k", "8k"];
/** The first one that an asset has is selected by default. Formats that can be placed in a scene come first. */
const fileTypes = ["gltf", "fbx", "blend", "hdri"];
const textureMaps = ["diffuse", "nor_gl", "nor_dx", "rough", "ao", "arm", "rough_ao", "displacement", "emissive", "opacity"];
const textureFormats = { jpg: "JPG Textures", png: "PNG Textures" };

/**
 * Only `name` is lowered, so the entries of `names` must be in lower case.
 */
const isOneOf = (names: readonly string[], name: string) => names.includes(name.toLowerCase());

/** Models, textures and panoramas in the public domain, as separate files. */
export class PolyHavenProvider extends MarketplaceProvider {
	readonly id = "polyhaven";
	readonly title = service;
	override readonly credit = `Powered by ${service}`;

	override getSearchFilters(): MarketplaceSearchFilter[] {
		const options = ["Models", "Textures", "HDRIs"].map((label) => ({ label, value: label.toLowerCase() }));
		return [{ id: "assetType", label: "Asset Type", type: "select", options, defaultValue: "models" }];
	}

	/**
	 * The address follows from the id alone, so results and details show the same picture without
	 * another request.
	 */
	private _getImageUrl(id: string): string {
		return `${this._context.urls["polyhavenPictures"]}/asset_img/thumbs/${encodeURIComponent(id)}.png`;
	}

	async search(query: string, pageToken = "0", { assetType }: MarketplaceFilters = {}): Promise<MarketplaceSearchResult> {
		const answer = asRecord(await this._ask("/assets", { t: textOf(assetType) ?? "models" }), service);
		const all = readAssets(Object.entries(answer), service, "id", (entry) => {
			const [id, value] = entry as [string, unknown];
			return isAssetId(id) && isRecord(value) ? this._describe(id, value) : null;
		});
		// Each word must occur in some text, but not all in the same one: "red chair" finds an
		// asset named "Chair" with the tag "red". An empty query gives one empty word, which every
		// text contains, so all assets match.
		const words = query.toLowerCase().split(/\s+/);
		const matches = all.filter(({ name, tags, author = "" }) => {
			const texts = [name, author, ...tags].map((text) => text.toLowerCase());
			return words.every((word) => texts.some((text) => text.includes(word)));
		});
		const offset = Number.parseInt(pageToken, 10) || 0;
		// With 45 matches, offset 20 gives the second 20 and the token "40". Offset 40 gives the
		// last 5 and no token, as 60 is past the end.
		const next = offset + pageSize;
		return {
			assets: matches.slice(offset, next),
			totalCount: matches.length,
			nextPageToken: next < matches.length ? String(next) : undefined,
		};
	}

	private _describe(id: string, value: Answer) {
		const { polycount, dimensions, texel_density, max_resolution } = value;
		return {
			id,
			name: textOf(value["name"]) ?? id,
			tags: textsOf(value["tags"]),
			polycount,
			dimensions,
			texel_density,
			max_resolution,
			description: textOf(value["description"]),
			thumbnailUrl: this._getImageUrl(id),
			author: namesOf(value["authors"]),
		};
	}

	async getAssetDetails(assetId: string): Promise<MarketplaceAsset> {
		const path = encodeURIComponent(assetId);
		// The answers come in the order of the two kinds, whichever arrives first. If either
		// request fails, there are no details.
		const [info, files] = await Promise.all(["info", "files"].map((kind) => this._ask(`/${kind}/${path}`)));
		const { name, description, authors, tags } = asRecord(info, service);
		const title = textOf(name) ?? assetId;
		return {
			id: assetId,
			name: title,
			thumbnailUrl: this._getImageUrl(assetId),
			description: textOf(description) ?? `A beautiful 3D model: ${title}`,
			author: namesOf(authors) ?? "Unknown",
			license: "CC0",
			tags: textsOf(tags),
			downloadOptions: this._readOptions(asRecord(files, service, "list of files")),
		};
	}

	private _readFile(value: unknown): MarketplaceInclude | null {
		const url = this._readLink(pick(value, "url"));
		return url ? { url, size: numberOf(pick(value, "size")), md5: textOf(pick(value, "md5")) } : null;
	}

	/** Null when a file is missing: half a model is useless. */
	private _readOption(value: unknown): MarketplaceDownloadOption | null {
		const file = this._readFile(value);
		const include: Record<string, MarketplaceInclude> = {};
		for (const [path, part] of entriesOf(pick(value, "include"))) {
			const file = this._readFile(part);
			if (!file) {
				return null;
			}
			include[path] = file;
		}
		// Also null when the main file has no usable link, even if all included files have one.
		return file && { ...file, include };
	}

	private _readOptions(files: Answer) {
		const options: Record<string, Record<string, MarketplaceDownloadOption>> = {};
		const add = (quality: string, type: string, option: MarketplaceDownloadOption | null) => {
			if (option) {
				options[quality] = { ...options[quality], [type]: option };
			}
		};
		// These loops fix the order of the keys: qualities ascend, and within each the file types
		// come before the texture sets.
		for (const quality of qualities) {
			for (const fileType of fileTypes) {
				// The key of an option is the format found below the quality, not the file type:
				// "hdri" → "2k" → "exr" becomes `options["2k"]["exr"]`.
				const types = Object.entries(files).filter(([name]) => name.toLowerCase() === fileType);
				for (const [format, value] of types.flatMap(([, type]) => entriesOf(pick(type, quality)))) {
					add(quality, format, this._readOption(value));
				}
			}
			for (const [format, title] of Object.entries(textureFormats)) {
				// Here the name of the map comes first, then quality and format. A map that is
				// missing in this combination is left out, and the set is still offered with the
				// others, unlike a model that lacks a file.
				const maps = Object.entries(files).flatMap(([name, type]) => {
					const file = isOneOf(textureMaps, name) ? this._readFile(pick(type, quality, format)) : null;
					return file ? [[name.toLowerCase(), file] as const] : [];
				});
				add(quality, title, maps.length > 0 ? { url: "", include: Object.fromEntries(maps) } : null);
			}
		}
		return options;
	}

	getFilesToDownload({ id, name, downloadOptions }: MarketplaceAsset, quality: string, type: string): MarketplaceDownloadFile[] {
		const option = downloadOptions?.[quality]?.[type];
		if (!option) {
			return [];
		}
		const { include = {}, url, size, md5 } = option;
		// The titles in `textureFormats` must keep this ending. Without it, a set would be treated
		// as a main file with included ones.
		if (type.endsWith(" Textures")) {
			return Object.entries(include).map(([map, file]) => {
				// The path of the URL is used, so a query after the file name doesn't get into the
				// extension. The map "diffuse" of "Wood" may become "Wood_diffuse.jpg".
				const extension = new URL(file.url).pathname.split(".").at(-1);
				return { ...file, path: `${fileNameOf(name)}_${map}.${extension}` };
			});
		}
		// The main file is named by id and format, such as "chair.gltf". Included files get their
		// paths from the keys in the service's answer.
		return [
			{ url, size, md5, path: `${id}.${type}` },
			...Object.entries(include).map(([path, file]) => ({ ...file, path: toFilePath(path) })),
		];
	}
}
