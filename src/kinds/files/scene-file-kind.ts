import type { Node, ObjectLists, PlainRecord, Scene } from "korvale";

// How kinds meet scene folders. Nothing here needs a page: the editor reads and writes folders through its window, a
// packer in Node.js, and both give the kinds what stands in these interfaces.

/** Files of one kind of object. Most kinds have one file for each object, and say with `fileForEach` what is in it. */
export interface SceneFileKind<T extends object = object> {
	/** Subfolders of a scene folder that belong to this kind. The first holds the objects, the others their data. */
	folders: readonly [string, ...string[]];
	/** The files of the first folder, too, belong to objects of other kinds, and mean nothing without them. */
	isPartOfOthers?: boolean;
	/** Turns files of the first folder into objects. Whatever a damaged one costs, the others are read. */
	load(entries: readonly string[], loading: SceneLoading): Promise<void>;
	/** Those of a scene that have files of this kind, if it is not simply all. */
	find?(scene: Scene): readonly T[];
	/** Begins a save. What the objects share is looked at once for each. */
	startSaving(saving: SceneSaving, scene: Scene): ObjectSaver<T>;
}

export interface ObjectSaver<T extends object> {
	save(object: T): Promise<void>;
}

/** How an object's data were stored last, so that they are not encoded again while nobody has changed them. */
export interface StoredData {
	name: string;
	/** Of the object, as it counts its own changes, with whatever else stands in the file. */
	version: string;
}

/** What is remembered from the load of a scene to its saves. Names are relative to the scene folder. */
export interface SceneMemory {
	/** By geometry or morph target. */
	readonly data: WeakMap<object, StoredData>;
	/** Files of a mesh's levels of detail that could not be read, by their indices in its list. */
	readonly unreadLevels: WeakMap<object, ReadonlyMap<number, string>>;
	/** What stands beside a mesh in its file, and nobody here knows. */
	readonly unknownSections: WeakMap<object, PlainRecord>;
}

/** Path below the project's assets → what the file holds, or why nobody can tell. */
export type AssetRecords = ReadonlyMap<string, PlainRecord | Error>;

export interface ReadFile {
	name: string;
	content: Uint8Array | Error;
}

/** What a kind gets to read its files. */
export interface SceneLoading {
	readonly scene: Scene;
	/** What this load has made. Of a linked scene it joins the scene only at the end. */
	readonly lists: ObjectLists;
	/**
	 * Everything that makes objects of the scene runs in here, without a pause: they find each other, and no namesakes of a scene
	 * that is there already.
	 */
	make<T>(create: () => T): T;
	/** Where textures and the like are looked up from. */
	readonly rootUrl: string;
	readonly files: SceneMemory;
	/** Reads files in the order of the names, a few ahead of the caller. */
	read(names: readonly string[]): AsyncIterable<ReadFile>;
	/** The records in all assets of the project with this extension. */
	readAssets(extension: string): Promise<AssetRecords>;
	/** The record in a file's content; throws what the content is instead. `unordered`: its lists whose order means nothing. */
	parse(name: string, content: Uint8Array | Error, unordered?: readonly string[]): PlainRecord;
	/** By the `id` of an object: those of the copies that somebody made of its file. */
	readonly copies: ReadonlyMap<string, readonly string[]>;
	/** By file name: records of splat meshes, which stand among those of the meshes. */
	readonly splats: Map<string, PlainRecord>;
	/** The newest that the project holds of a material. */
	getNewest(material: PlainRecord): PlainRecord;
	/** Remembers the data from which an object was made: as long as nobody edits it, no save encodes them again. */
	rememberData(object: object, stored: StoredData, content: Uint8Array): void;
	/** Names a file that lives on in an object. What no object claims goes with the next save. */
	claim(name: string): void;
	/** Reports a damaged file by name. It stays. */
	fail(words: string, name: string, error: unknown): void;
	/** Tells what the user may not have meant, though everything could be read. */
	warn(message: string): void;
	/** Parents can come later than their children: they are found when all kinds are read. */
	awaitParent(node: Node, parentId: number | undefined): void;
	/** Lists what was made, for those who asked for the load. */
	add(object: object): void;
	/** One more file is done. */
	step(): void;
	/** Lets others work, between two steps. */
	readonly yielder: { yieldIfDue(): Promise<void> | undefined };
}

/** A file's text, or the pieces that are it in a row. Most texts are only compared, and joining them would cost more than that. */
export type FileText = string | [start: string, end: Uint8Array];

/** Tells that a file relies on data in another one: when these can't be written, the file stays as it was. */
export type Need = (data: Promise<void>) => void;

/** What others have made of a file since it was read or written here. */
export interface OthersVersion {
	record: PlainRecord;
	/** Whether the file held this text before. */
	isPrevious(text: string): boolean;
	/** It has become part of what is written here, and may be replaced. */
	accept(): void;
}

/** What a kind gets to write its files. */
export interface SceneSaving {
	/** The scene folder, as seen from the project. */
	readonly relativeScenePath: string;
	readonly files: SceneMemory;
	/** The records in all assets of the project with this extension. */
	readAssets(extension: string): Promise<AssetRecords>;
	/** Takes the present state of an object and writes it, if its file differs, while the caller goes on. */
	save(folder: string, entry: string, failure: string, getText: (need: Need) => FileText): Promise<void>;
	/** Writes data that other files need. `onStored` runs when they are in the folder for good. */
	saveData(name: string, failure: string, getBytes: () => Uint8Array, onStored: () => void): Promise<void>;
	/** The name of an object's file. Ids come from files, too, and must not lead elsewhere. */
	getName(folder: string, entry: string): string;
	/** Null when nobody else has changed the file, or when it can't be read. */
	readOthers(name: string, unordered: readonly string[]): Promise<OthersVersion | null>;
	/** Whether the folder has the file as it was last read or written here. */
	isStored(name: string): boolean;
	/** Names of the files that the scene needs, written or not. */
	readonly savedFiles: Set<string>;
}
