import type { Material, Node, ObjectLists, PlainRecord, Scene } from "korvale";

// The interfaces between kinds of objects and scene folders. Nothing here needs a page: the editor reads and writes folders
// through its window, and the packer does so in Node.js.

/** Files of one kind of object. Most kinds have one file for each object, and say with `fileForEach` what is in it. */
export interface SceneFileKind<T extends object = object> {
	/** Subfolders of a scene folder that belong to this kind. The first holds the objects, the others their binary data. */
	folders: readonly [string, ...string[]];
	/** Files of the first folder also belong to objects of other kinds, and mean nothing without them. */
	isPartOfOthers?: boolean;
	/** Turns files of the first folder into objects. A damaged file must not stop the others. */
	load(entries: readonly string[], loading: SceneLoading): Promise<void>;
	/** The objects of a scene that have files of this kind; without it, all in `list`. */
	find?(scene: Scene): readonly T[];
	/** Begins a save. Prepare here what all objects share. */
	startSaving(saving: SceneSaving, scene: Scene): ObjectSaver<T>;
}

export interface ObjectSaver<T extends object> {
	save(object: T): Promise<void>;
}

/** How an object's data was last stored, so that it isn't encoded again until somebody changes it. */
export interface StoredData {
	name: string;
	/** Changes whenever the object's data does, or whatever else is in the file. */
	version: string;
}

/** A material in the files of meshes, by `uniqueId`: as this window would write it, and as the files have it. */
export type AssetCopies = Map<number, { ours: PlainRecord; stored: PlainRecord }>;

/** What saves need to know about the load of a scene. Names are relative to the scene folder. */
export interface SceneMemory {
	/** Files of a mesh's levels of detail that could not be read, by their indices in its list. */
	readonly unreadLevels: WeakMap<object, ReadonlyMap<number, string>>;
	/** Sections of a mesh's file that this version doesn't know. */
	readonly unknownSections: WeakMap<object, PlainRecord>;
	/** As they were when the files were last read or written. */
	readonly assetCopies: AssetCopies;
	/** Which materials have files of their own, by `uniqueId`. */
	readonly materials: ReadonlyMap<number, unknown>;
}

/** Gives a file that others have changed, too, the materials that it names now. `theirs` is their version, `contested` as in `merge`. */
export type CompleteFile = (merged: PlainRecord, theirs: PlainRecord) => { record: PlainRecord; contested: string[][] };

/** Path below the project's assets → the record in the file, or why it can't be read. */
export type AssetRecords = ReadonlyMap<string, PlainRecord | Error>;

export interface ReadFile {
	name: string;
	content: Uint8Array | Error;
}

/** One of several versions that the files of meshes have of a material. */
export interface MaterialVersion {
	record: PlainRecord;
	/** The ids of meshes whose files have it. */
	meshes: string[];
}

/** What a kind gets to read its files. */
export interface SceneLoading {
	readonly scene: Scene;
	/** The objects that this load has created. Those of a linked scene join the scene only at the end. */
	readonly lists: ObjectLists;
	/**
	 * Create objects of the scene in here, synchronously: they then find objects of the same load by their ids, and not others in
	 * the scene that happen to have the same ones.
	 */
	make<T>(create: () => T): T;
	/** Where textures and the like are looked up from. */
	readonly rootUrl: string;
	readonly files: SceneMemory;
	/** Reads files in the order of the names, a few ahead of the caller. */
	read(names: readonly string[]): AsyncIterable<ReadFile>;
	/** The records in all assets of the project with this extension. */
	readAssets(extension: string): Promise<AssetRecords>;
	/** Parses the record in a file's content; throws if that is an error. */
	parse(name: string, content: Uint8Array | Error): PlainRecord;
	/** By the `id` of an object: the ids of further objects whose files are copies of its file. */
	readonly copies: ReadonlyMap<string, readonly string[]>;
	/** By file name: records of splat meshes, which stand among those of the meshes. */
	readonly splats: Map<string, PlainRecord>;
	/** The version of a material in the project's material files, if there is a newer one. */
	getNewest(material: PlainRecord): PlainRecord;
	/** Merges different versions of materials. Where they contradict each other, the one that counts is returned. */
	agreeOnMaterials(versions: ReadonlyMap<Material, MaterialVersion[]>): Promise<[Material, MaterialVersion][]>;
	/** Remembers the data from which an object was made: as long as nobody edits it, no save encodes them again. */
	rememberData(object: object, stored: StoredData, content: Uint8Array): void;
	/** Marks a file as belonging to an object. Only such files may be removed by later saves. */
	claim(name: string): void;
	/** Reports a damaged file by name. It stays. */
	fail(words: string, name: string, error: unknown): void;
	/** Reports something that could be read, but may not be what the user meant. */
	warn(message: string): void;
	/** Parents may be read after their children, so they are resolved once all kinds are read. */
	awaitParent(node: Node, parentId: number | undefined): void;
	/** Adds an object to the result of the load. */
	add(object: object): void;
	/** One more file is done. */
	step(): void;
	/** Lets others work, between two steps. */
	readonly yielder: { yieldIfDue(): Promise<void> | undefined };
}

/** A file's text, or pieces to be joined. Most texts are only compared with the last one, and joining them would take longer than that. */
export type FileText = string | [start: string, end: Uint8Array];

/** Declares that a file refers to data in another one: if that can't be written, the file keeps its previous version. */
export type Need = (data: Promise<void>) => void;

export interface SaveOptions {
	complete?: CompleteFile;
	/** If this gives the same as for the last text of the file, the text isn't made again. */
	summarize?: (() => string) | undefined;
}

/** What a kind gets to write its files. */
export interface SceneSaving {
	/** The scene folder, as seen from the project. */
	readonly relativeScenePath: string;
	readonly files: SceneMemory;
	/** The records in all assets of the project with this extension. */
	readAssets(extension: string): Promise<AssetRecords>;
	/** Takes the present state of an object and writes it, if its file differs, while the caller goes on. */
	save(folder: string, entry: string, failure: string, getText: (need: Need) => FileText, options?: SaveOptions): Promise<void>;
	/** What the files of meshes say of a material: others may have changed it, too. */
	mergeMaterial(record: PlainRecord): PlainRecord;
	/** Writes the data of an object, which other files need, unless the folder has this version of them. */
	saveData(object: object, wanted: StoredData, failure: string, getBytes: () => Uint8Array): Promise<void>;
	/** The name of an object's file. Ids come from files, too, and must not lead elsewhere. */
	getName(folder: string, entry: string): string;
	/** What the file said when it was last read or written here. */
	getFormer(name: string): PlainRecord | undefined;
	/** Whether the folder has the file as it was last read or written here. */
	isStored(name: string): boolean;
	/** What others have made of a file. Null if they haven't changed it, or it can't be read. */
	getOthers(name: string): PlainRecord | null;
}
