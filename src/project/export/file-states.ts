import { application, type FileInfo, files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isAsset } from "../../assets/index.ts";
import { digestText } from "../../tools/digest.ts";
import { listMaterialFiles } from "../material-files.ts";
import { findMovedPaths } from "../moves/asset-moves.ts";
import { replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import { standingFiles } from "../scene-folder.ts";
import { listFiles } from "./files.ts";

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
export const digestStates = (states: Iterable<string>) => digestText([...states].sort().join("\n"));

/** What games are made of: the state of all files that count, by their paths in the project. */
export class FileStates {
	private readonly _scenes = new Map<string, Map<string, string>>();
	private readonly _shared = new Map<string, string>();
	private readonly _images = new Map<string, string>();

	constructor(readonly projectFolder: string) {}

	async read(): Promise<this> {
		const [assets, materials] = await Promise.all([
			listFiles(paths.join(this.projectFolder, "assets")),
			listMaterialFiles(this.projectFolder),
		]);
		for (const [name, info] of assets) {
			this.note(`assets/${name}`, info);
		}
		// Scenes use material files wherever they lie in the project.
		const outside = materials.filter((name) => !name.startsWith("assets/"));
		const states = await Promise.all(outside.map((name) => files.stat(paths.join(this.projectFolder, name))));
		for (const [index, state] of states.entries()) {
			if (state) {
				this.note(outside[index]!, state);
			}
		}
		return this;
	}

	note(name: string, info: FileInfo): void {
		const [, scene, file] = /^(.*?\.scene)\/(.*)$/i.exec(name) ?? [];
		if (scene && file) {
			if (!standingFiles.has(file)) {
				this._scenes.set(scene, (this._scenes.get(scene) ?? new Map<string, string>()).set(file, toState(info)));
			}
		} else if (isAsset(name, "material", "nodeParticleSystemSet", "gui")) {
			this._shared.set(name, toState(info));
		} else if (isAsset(name, "image", "bitmap")) {
			this._images.set(name, toState(info));
		}
	}

	async describe(scenePath: string): Promise<SourceStates> {
		const parts = (await this.findParts(scenePath)).map((part) =>
			digestStates([...(this._scenes.get(part) ?? [])].map(([file, state]) => `${file} ${state}`)),
		);
		return {
			scenes: digestStates([application.version, ...parts.map(String)]),
			shared: [...new Set(this._shared.values())],
			images: digestStates(this._images.values()),
		};
	}

	/** A scene, and those that it links to, which may link on. */
	async findParts(scenePath: string): Promise<string[]> {
		const moves = await findMovedPaths(this.projectFolder);
		const parts = new Set([paths.relative(this.projectFolder, scenePath)]);
		// This also iterates over the scenes that are added during the loop.
		for (const part of parts) {
			const links = [...(this._scenes.get(part)?.keys() ?? [])].filter((file) => file.startsWith("sceneLinks/"));
			for (const link of await Promise.all(links.map((file) => readRecord<PlainRecord>(paths.join(this.projectFolder, part, file))))) {
				parts.add(replaceMovedPaths(String(link?._relativePath), moves));
			}
		}
		return [...parts];
	}

	/** The shared assets that were added or changed since the game with these states was exported. */
	listChanged({ shared }: SourceStates): string[] {
		const known = new Set(shared);
		return [...this._shared].filter(([, state]) => !known.has(state)).map(([name]) => paths.join(this.projectFolder, name));
	}
}
