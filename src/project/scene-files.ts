import type { Geometry, PlainRecord, Scene } from "korvale";

/** How an object's data were stored last, so that they are not encoded again while nobody has changed them. */
export interface StoredData {
	name: string;
	/** Of the object, as it counts its own changes, with whatever else stands in the file. */
	version: string;
}

/** What a geometry's file depends on: the geometry, and the parts of the mesh that stand with it. */
export const getGeometryVersion = (geometry: Geometry, subMeshes: string): string => `${geometry.version} ${subMeshes}`;

/** What this window knows about the files of the scene that it shows. Names are relative to the scene folder. */
export class SceneFiles {
	/** Digests of what text files held when they were last read or written here. */
	readonly digests = new Map<string, number>();
	/** Files that were read into objects or written by a save. Others are somebody else's. */
	readonly own = new Set<string>();
	/** Files that the load could not turn into objects, with all that may belong to them. Saves leave them alone. */
	readonly kept = new Set<string>();
	/** Everything that was in the folder when it was last read or written here; null before. */
	seen: ReadonlySet<string> | null = null;
	/** Objects that another window or program added since then. This window shows none of them, and leaves them alone. */
	readonly added = new Set<string>();
	/** When this window last compared the project's material files with its scene, in milliseconds since 1970. */
	materialsSeenAt = Date.now();
	/** By geometry or morph target. */
	readonly data = new WeakMap<object, StoredData>();
	/** Files of a mesh's levels of detail that could not be read. */
	readonly unreadLevels = new WeakMap<object, string[]>();
	/** The settings as they were read, with those that nothing here understands yet. */
	configuration: PlainRecord = {};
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
