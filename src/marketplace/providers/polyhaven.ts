import { toFileName } from "../../tools/assets/file-name.ts";
import { type Answer, asRecord, isAssetId, isRecord, namesOf, numberOf, pick, readEach, textOf } from "../answers.ts";
import { MarketplaceProvider, type SettingsStore, type Web } from "../provider.ts";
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
const fileTypes = ["gltf", "fbx", "blend", "hdri"];
const textureMaps = ["diffuse", "nor_gl", "nor_dx", "rough", "ao", "arm", "rough_ao", "displacement", "emissive", "opacity"];
const textureFormats = { jpg: "JPG Textures", png: "PNG Textures" };

const isOneOf = (names: readonly string[], name: string) => names.includes(name.toLowerCase());
const listTexts = (value: unknown): string[] => (Array.isArray(value) ? value.filter((item) => typeof item === "string") : []);

function readFile(value: unknown): MarketplaceInclude | null {
	const url = textOf(pick(value, "url"));
	return url ? { url, size: numberOf(pick(value, "size")), md5: textOf(pick(value, "md5")) } : null;
}

function readOption(value: unknown): MarketplaceDownloadOption | null {
	const file = readFile(value);
	const include = pick(value, "include");
	const files = Object.entries(isRecord(include) ? include : {}).flatMap(([path, value]) => {
		const file = readFile(value);
		return file ? [[path, file] as const] : [];
	});
	return file && { ...file, include: Object.fromEntries(files) };
}

/** Models, textures and panoramas in the public domain, as separate files. */
export class PolyHavenProvider extends MarketplaceProvider {
	readonly id = "polyhaven";
	readonly title = service;
	override readonly credit = `Powered by ${service}`;

	constructor(
		web: Web,
		address: string,
		store: SettingsStore,
		private readonly _pictures: string,
	) {
		super(web, address, store);
	}

	override getSearchFilters(): MarketplaceSearchFilter[] {
		const options = ["Models", "Textures", "HDRIs"].map((label) => ({ label, value: label.toLowerCase() }));
		return [{ id: "assetType", label: "Asset Type", type: "select", options, defaultValue: "models" }];
	}

	private _getPicture(id: string): string {
		return `${this._pictures}/asset_img/thumbs/${encodeURIComponent(id)}.png`;
	}

	async search(query: string, pageToken = "0", { assetType }: MarketplaceFilters = {}): Promise<MarketplaceSearchResult> {
		const all = asRecord(await this.web.getJson(this.url("/assets", { t: textOf(assetType) ?? "models" })), service);
		const searched = query.toLowerCase();
		const matches = readEach(Object.entries(all), (entry) => {
			const [id, value] = entry as [string, unknown];
			const name = textOf(pick(value, "name"));
			const tags = listTexts(pick(value, "tags"));
			const isMatch = [name, ...tags].some((text) => text?.toLowerCase().includes(searched));
			return isAssetId(id) && name && isMatch ? this._describe(id, name, tags, value as Answer) : null;
		});
		const offset = Number.parseInt(pageToken, 10) || 0;
		const next = offset + pageSize;
		return {
			assets: matches.slice(offset, next),
			totalCount: matches.length,
			nextPageToken: next < matches.length ? String(next) : undefined,
		};
	}

	private _describe(id: string, name: string, tags: string[], value: Answer): MarketplaceAsset & Answer {
		const { polycount, dimensions, texel_density, max_resolution } = value;
		return {
			id,
			name,
			tags,
			polycount,
			dimensions,
			texel_density,
			max_resolution,
			description: textOf(value["description"]),
			thumbnailUrl: this._getPicture(id),
			author: namesOf(value["authors"]),
		};
	}

	async getAssetDetails(assetId: string): Promise<MarketplaceAsset> {
		const path = encodeURIComponent(assetId);
		const [info, files] = await Promise.all(["info", "files"].map((kind) => this.web.getJson(this.url(`/${kind}/${path}`))));
		const { name, description, authors, tags } = asRecord(info, service);
		const title = textOf(name) ?? assetId;
		return {
			id: assetId,
			name: title,
			thumbnailUrl: this._getPicture(assetId),
			description: textOf(description) ?? `A beautiful 3D model: ${title}`,
			author: namesOf(authors) ?? "Unknown",
			license: "CC0",
			tags: listTexts(tags),
			downloadOptions: this._readOptions(asRecord(files, service, "list of files")),
		};
	}

	private _readOptions(files: Answer) {
		const options: Record<string, Record<string, MarketplaceDownloadOption>> = {};
		const add = (quality: string, type: string, option: MarketplaceDownloadOption | null) => {
			if (option) {
				options[quality] = { ...options[quality], [type]: option };
			}
		};
		for (const quality of qualities) {
			for (const [, type] of Object.entries(files).filter(([name]) => isOneOf(fileTypes, name))) {
				const formats = pick(type, quality);
				for (const [format, value] of Object.entries(isRecord(formats) ? formats : {})) {
					add(quality, format, readOption(value));
				}
			}
			for (const [format, title] of Object.entries(textureFormats)) {
				const maps = Object.entries(files).flatMap(([name, type]) => {
					const file = isOneOf(textureMaps, name) ? readFile(pick(type, quality, format)) : null;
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
		if (type.endsWith(" Textures")) {
			return Object.entries(include).map(([map, file]) => ({ ...file, path: `${toFileName(name)}_${map}.${file.url.split(".").at(-1)}` }));
		}
		return [{ url, size, md5, path: `${id}.${type}` }, ...Object.entries(include).map(([path, file]) => ({ ...file, path }))];
	}
}
