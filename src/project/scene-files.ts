import type { FileInfo } from "desktop-shell/page";
import type { PlainRecord, Scene } from "korvale";
import type { AssetCopies, SceneMemory, StoredData } from "../kinds/files/scene-file-kind.ts";
import { type MovedPath, replaceMovedPaths } from "./moves/rewrite/replace-paths.ts";

/** Where the materials of a mesh's file begin. They are the same in thousands of files, and `assetCopies` has each once. */
const materialsStart = ',\n    "materials": [';

/** What this window knows about the files of the scene that it shows. Names are relative to the scene folder. */
export class SceneFiles implements SceneMemory {
	/** Digests of what this window said in the files when it last read or wrote them: an object that nobody edits goes on saying that. */
	readonly digests = new Map<string, number>();
	/** The same as UTF-8, in a fraction of the memory that strings take. */
	private readonly _texts = new Map<string, Uint8Array>();
	/** What has moved since then, move by move. */
	private _moves: MovedPath[][] = [];
	/** Files that were read into objects or written by a save. Others are somebody else's. */
	readonly own = new Set<string>();
	/** How all files of the folder lay on the disk when this window last looked; null before. */
	seen: ReadonlyMap<string, FileInfo> | null = null;
	/** Files in which others have said something that this window doesn't show, with their digests; null where others removed them. */
	readonly theirs = new Map<string, number | null>();
	/** Files that the load could not turn into objects, with all that may belong to them. Saves leave them alone. */
	readonly kept = new Set<string>();
	/** Objects that another window or program added since the load. This window shows none of them, and leaves them alone. */
	readonly added = new Set<string>();
	/** What materials with files of their own serialized to when these were last read or written here, by `uniqueId`. */
	readonly materials = new Map<number, string>();
	/** Digests of what those files held then. Other content is somebody else's change. */
	readonly materialContents = new Map<number, number>();
	/** By geometry or morph target. */
	readonly data = new WeakMap<object, StoredData>();
	/** Files of a mesh's levels of detail that could not be read, by their indices in its list. */
	readonly unreadLevels = new WeakMap<object, ReadonlyMap<number, string>>();
	/** What stands beside a mesh in its file, and nobody here knows. */
	readonly unknownSections = new WeakMap<object, PlainRecord>();
	assetCopies: AssetCopies = new Map();

	rememberText(name: string, text: string): void {
		const end = text.indexOf(materialsStart);
		this._texts.set(name, new TextEncoder().encode(end < 0 ? text : `${text.slice(0, end)}\n}`));
	}

	/** What this window said in a file when it last read or wrote it, by the present names of all that has moved. */
	getFormer(name: string): PlainRecord | undefined {
		const text = this._texts.get(name);
		return text && JSON.parse(this._moves.reduce(replaceMovedPaths, new TextDecoder().decode(text)));
	}

	/** Others may go on using the old names of what has moved. */
	nameByPresentPaths = (text: string): string => this._moves.reduce(replaceMovedPaths, text);

	get hasMoves(): boolean {
		return this._moves.length > 0;
	}

	follow(moves: ReadonlyMap<string, string>): void {
		this._moves.push([...moves].map(([oldPath, newRelativePath]) => [oldPath, { newRelativePath }]));
	}

	/** All texts were remembered anew. */
	forgetMoves(): void {
		this._moves = [];
	}

	/** What others have made of a file doesn't concern this window any more: the object is gone. */
	forget(name: string): void {
		for (const known of [this.digests, this._texts, this.own, this.theirs]) {
			known.delete(name);
		}
	}

	/** The folder has lost its scene: what it held says nothing any more. */
	forgetAll(): void {
		for (const known of [this.digests, this._texts, this.own, this.theirs, this.kept, this.added]) {
			known.clear();
		}
	}
}

const filesOfScene = new WeakMap<Scene, SceneFiles>();

/** A scene that was never loaded knows of no file. */
export function getSceneFiles(scene: Scene): SceneFiles {
	let files = filesOfScene.get(scene);
	if (!files) {
		files = new SceneFiles();
		filesOfScene.set(scene, files);
	}
	return files;
}
