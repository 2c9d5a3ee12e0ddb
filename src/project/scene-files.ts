import type { FileInfo } from "desktop-shell/page";
import type { PlainRecord, Scene } from "korvale";
import type { AssetCopies, SceneMemory, StoredData } from "../kinds/files/scene-file-kind.ts";
import type { MovedPath } from "./moves/rewrite/replace-paths.ts";

/** What this window knows about the files of the scene that it shows. Names are relative to the scene folder. */
export class SceneFiles implements SceneMemory {
	/** Digests of what files held when they were last read or written here: what an object that nobody edits goes on saying. */
	readonly digests = new Map<string, number>();
	/** Files that were read into objects or written by a save. Others are somebody else's. */
	readonly own = new Set<string>();
	/** How all files of the folder lay on the disk when this window last looked; null before. */
	seen: ReadonlyMap<string, FileInfo> | null = null;
	/** Files whose version on the disk is by now another program's, with its digest; null when that program removed it. */
	readonly theirs = new Map<string, number | null>();
	/** Files that the load could not turn into objects, with all that may belong to them. Saves leave them alone. */
	readonly kept = new Set<string>();
	/** Objects that another window or program added since the load. This window shows none of them, and leaves them alone. */
	readonly added = new Set<string>();
	/** Digests of what materials with files of their own serialized to when these were last read or written here, by `uniqueId`. */
	readonly materials = new Map<number, number>();
	/** Digests of what those files held then. */
	readonly materialContents = new Map<number, number>();
	/** Digests of all that this window has read from material files or written there. Other content is somebody else's change. */
	readonly materialRecords = new Set<number>();
	/** By geometry or morph target. */
	readonly data = new WeakMap<object, StoredData>();
	/** Files of a mesh's levels of detail that could not be read, by their indices in its list. */
	readonly unreadLevels = new WeakMap<object, ReadonlyMap<number, string>>();
	/** What stands beside a mesh in its file, and nobody here knows. */
	readonly unknownSections = new WeakMap<object, PlainRecord>();
	assetCopies: AssetCopies = new Map();
	/** What the scene folder was called in the project when its files were last read or written here, if that was another name. */
	previousPath: string | null = null;
	/** Present paths of assets that others have moved since then, with those that they had. */
	movedByOthers: MovedPath[] = [];
	/** What config.json holds, and what the scene itself serialized to when that was read or written. */
	settings: { stored: PlainRecord; before: PlainRecord } = { stored: {}, before: {} };

	/** The folder has lost its scene: what it held says nothing any more. */
	forget(): void {
		this.digests.clear();
		this.own.clear();
		this.theirs.clear();
		this.kept.clear();
		this.added.clear();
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
