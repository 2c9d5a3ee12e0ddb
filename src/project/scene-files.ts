import type { FileInfo } from "desktop-shell/page";
import type { PlainRecord, Scene } from "korvale";
import type { AssetCopies, SceneMemory, StoredData } from "../kinds/files/scene-file-kind.ts";
import { digestText } from "../tools/digest.ts";
import { withOwnLineEnds } from "../tools/line-ends.ts";
import { type MovedPath, replaceMovedPaths } from "./moves/rewrite/replace-paths.ts";

/**
 * The beginning of the materials in a mesh's file. Thousands of files can contain the same ones, so they are stored only once, in
 * `assetCopies`.
 */
const materialsStart = ',\n    "materials": [';

/** What this window knows about the files of the scene that it shows. Names are relative to the scene folder. */
export class SceneFiles implements SceneMemory {
	/** Digests of the files' contents as this window has last read or written them. An object with another content was edited here. */
	readonly digests = new Map<string, number>();
	/** For long files: what stood for the last text that was made, and the digest of that. */
	readonly summaries = new Map<string, { summary: string; digest: number }>();
	/** The same contents, as UTF-8 to save memory. */
	private readonly _texts = new Map<string, Uint8Array>();
	/** Assets that were moved since then, in a list for each move. */
	private _moves: MovedPath[][] = [];
	/** The same moves back, the last one first. */
	private _returns: MovedPath[][] = [];
	/** Files from which objects were read, or which a save has written. Others belong to other programs. */
	readonly own = new Set<string>();
	/** Size and date of each file in the folder when this window last checked; null before. */
	seen: ReadonlyMap<string, FileInfo> | null = null;
	/** Digests of files with changes by others that this window doesn't show; null for files that others have removed. */
	readonly theirs = new Map<string, number | null>();
	/** Files that could not be read, and data that may belong to them. Saves don't change them. */
	readonly kept = new Set<string>();
	/** Objects that another window or program has added since the load. This window doesn't show them, and saves don't change them. */
	readonly added = new Set<string>();
	/**
	 * Materials with files of their own, by `uniqueId`: the record in the file, and how the scene's own material was serialized, when
	 * the file was last read or written here.
	 */
	readonly materials = new Map<number, { ours?: PlainRecord; stored: PlainRecord }>();
	/** Names of material files to which this window has given another look, and whether the user was told. */
	readonly newLooks = new Map<string, boolean>();
	/** By geometry or morph target. */
	readonly data = new WeakMap<object, StoredData>();
	/** Files of a mesh's levels of detail that could not be read, by their indices in its list. */
	readonly unreadLevels = new WeakMap<object, ReadonlyMap<number, string>>();
	/** Sections of a mesh's file that this version doesn't know, which are written back unchanged. */
	readonly unknownSections = new WeakMap<object, PlainRecord>();
	assetCopies: AssetCopies = new Map();
	/** The last commit when this window has read or written the files; empty without git. */
	commit = "";

	rememberText(name: string, text: string): void {
		const end = text.indexOf(materialsStart);
		this._texts.set(name, new TextEncoder().encode(end < 0 ? text : `${text.slice(0, end)}\n}`));
	}

	/** The content of a file as this window has last read or written it, with the present paths of moved assets. */
	getFormer(name: string): PlainRecord | undefined {
		const text = this._texts.get(name);
		return text && JSON.parse(this._moves.reduce(replaceMovedPaths, new TextDecoder().decode(text)));
	}

	/** For files by others, which may still contain old paths of moved assets. */
	nameByPresentPaths = (text: string): string => this._moves.reduce(replaceMovedPaths, text);

	/** Whether only the paths of moved assets were replaced in a file since it had this digest, as the editor does it in all files. */
	isOnlyRenamed = (content: Uint8Array, former: number): boolean => {
		let text = new TextDecoder().decode(withOwnLineEnds(content));
		return this._returns.some((moves) => {
			text = replaceMovedPaths(text, moves);
			return digestText(text) === former;
		});
	};

	get hasMoves(): boolean {
		return this._moves.length > 0;
	}

	follow(moves: ReadonlyMap<string, string>): void {
		this._moves.push([...moves]);
		this._returns.unshift([...moves].map(([oldPath, newPath]) => [newPath, oldPath]));
	}

	/** To be called after a save, when all stored texts contain the present paths. */
	forgetMoves(): void {
		this._moves = [];
		this._returns = [];
	}

	/** The object of this file was removed from the scene. */
	forget(name: string): void {
		for (const known of [this.digests, this.summaries, this._texts, this.own, this.theirs]) {
			known.delete(name);
		}
	}

	/** All files of the scene were removed, so the next save writes everything again. */
	forgetAll(): void {
		for (const known of [this.digests, this._texts, this.own, this.theirs, this.kept, this.added]) {
			known.clear();
		}
	}
}

const filesOfScene = new WeakMap<Scene, SceneFiles>();

/** Empty for scenes that were never loaded or saved. */
export function getSceneFiles(scene: Scene): SceneFiles {
	let files = filesOfScene.get(scene);
	if (!files) {
		files = new SceneFiles();
		filesOfScene.set(scene, files);
	}
	return files;
}
