import { application, type FileInfo, files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { findAssetFacts, isAsset } from "../../assets/index.ts";
import { buildNumber } from "../../tools/build-number.ts";
import { digestText } from "../../tools/digest.ts";
import { listAssets, listFiles } from "../list-files.ts";
import { findMovedPaths } from "../moves/asset-moves.ts";
import { replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import { listAssetsFirst } from "../numbered-files.ts";
import { standingFiles } from "../scene-folder.ts";

/** The states of files are their sizes and dates without paths, so that a move changes nothing. */
export interface SourceStates {
	/** Of the scene and those that it links to. */
	scenes: number;
	/** Of each file from which scenes take materials, effects and menus. */
	shared: string[];
	/** Of all images: generated games know their sizes. */
	images: number;
}

export const readRecord = <T>(path: string) => files.readJson<T | null>(path).catch(() => null);
export const toState = ({ size, modified }: FileInfo) => `${size} ${modified}`;
export const digestStates = (states: string[]) => digestText(states.sort().join("\n"));

/** Scenes name shared assets by their ids. */
function getAssetGroup(name: string): "shared" | "images" | "others" {
	if (findAssetFacts(name)?.foundBy) {
		return "shared";
	}
	return isAsset(name, "image", "bitmap") ? "images" : "others";
}

/** What games are made of: the state of all files that count, by their paths in the project. */
export class FileStates {
	/** By the folder of a scene, or what `getAssetGroup` gives. Scenes are listed once somebody asks for them. */
	private readonly _groups = new Map<string, Map<string, string>>();
	private readonly _scenes = new Map<string, Promise<void>>();

	constructor(readonly projectFolder: string) {}

	/** `scenePath`: its files, and those of its links, count as they are now. */
	async read(scenePath?: string): Promise<this> {
		const [assets, materials] = await Promise.all([
			listAssets(paths.join(this.projectFolder, "assets")),
			listAssetsFirst(this.projectFolder, ".material"),
		]);
		for (const [name, info] of assets) {
			if (!/\.scene\//i.test(name)) {
				this.note(`assets/${name}`, info);
			}
		}
		// Scenes use material files wherever they lie in the project.
		const noteOutside = async (name: string) => {
			const info = await files.stat(paths.join(this.projectFolder, name));
			if (info) {
				this.note(name, info);
			}
		};
		await Promise.all(materials.filter((name) => !name.startsWith("assets/")).map(noteOutside));
		scenePath && (await this.findParts(scenePath));
		return this;
	}

	private async _readScene(name: string): Promise<void> {
		for (const [file, info] of await listFiles(paths.join(this.projectFolder, name))) {
			this.note(`${name}/${file}`, info);
		}
	}

	note(name: string, info: FileInfo): void {
		const [, scene, file = name] = /^(.*?\.scene)\/(.*)$/i.exec(name) ?? [];
		if (standingFiles.has(file)) {
			return;
		}
		const group = scene ?? getAssetGroup(name);
		const states = this._groups.get(group) ?? new Map<string, string>();
		this._groups.set(group, states.set(file, toState(info)));
	}

	private _list(group: string): [file: string, state: string][] {
		return [...(this._groups.get(group) ?? [])];
	}

	async describe(scenePath: string): Promise<SourceStates> {
		const parts = await this.findParts(scenePath);
		return {
			scenes: digestStates([
				application.version,
				String(buildNumber),
				...parts.flatMap((part) => this._list(part).map((entry) => entry.join(" "))),
			]),
			shared: this._list("shared").map(([, state]) => state),
			images: digestStates(this._list("images").map(([, state]) => state)),
		};
	}

	/** A scene, and those that it links to, which may link on. */
	async findParts(scenePath: string): Promise<string[]> {
		const moves = await findMovedPaths(this.projectFolder);
		const parts = new Set([paths.relative(this.projectFolder, scenePath)]);
		// This also iterates over the scenes that are added during the loop.
		for (const part of parts) {
			const reading = this._scenes.get(part) ?? this._readScene(part);
			this._scenes.set(part, reading);
			await reading;
			const links = this._list(part).filter(([file]) => file.startsWith("sceneLinks/"));
			const records = await Promise.all(links.map(([file]) => readRecord<PlainRecord>(paths.join(this.projectFolder, part, file))));
			// For a new link, no scene was chosen yet: its path is that of the whole project.
			for (const link of records.filter((link) => link?._relativePath)) {
				parts.add(replaceMovedPaths(String(link!._relativePath), moves));
			}
		}
		return [...parts];
	}

	/** The shared assets that were added or changed since the game with these states was exported. */
	listChanged({ shared }: SourceStates): string[] {
		const known = new Set(shared);
		return this._list("shared").flatMap(([name, state]) => (known.has(state) ? [] : paths.join(this.projectFolder, name)));
	}
}
