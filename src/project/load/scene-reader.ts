import { chooseFirstVersion } from "desktop-shell/json";
import { paths } from "desktop-shell/page";
import { type AssetContainer, type Material, type Node, type ObjectLists, type PlainRecord, type Scene, Tools } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import type { AssetRecords, MaterialVersion, ReadFile, SceneLoading, StoredData } from "../../kinds/files/scene-file-kind.ts";
import { isRecord } from "../../kinds/files/unread-values.ts";
import { digestBytes, digestFile } from "../../tools/digest.ts";
import { reasonOf } from "../../tools/reason.ts";
import { UniqueNumber } from "../../tools/tools.ts";
import { Yielder } from "../../tools/yielder.ts";
import { toState } from "../export/file-states.ts";
import { mergeMaterials } from "../git/material-history.ts";
import { isShared, restoreShared } from "../git/restore-shared.ts";
import { type StoredMaterials, withOwnNames } from "../material-files.ts";
import { listNamedMoves, type MovedPath, replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import type { LoadSceneProgressComponent } from "../progress.tsx";
import { readAssets } from "../read-assets.ts";
import { changeLook } from "../reload/replace-material.ts";
import { type Numbers, renumber } from "../renumber-scene.ts";
import { getSceneFiles, SceneFiles } from "../scene-files.ts";
import type { LinkedReads } from "./linked-reads.ts";
import { decodeText, readFiles } from "./read-files.ts";

/** Another scene was opened while this one was being loaded. */
export class SceneClosedError extends Error {}

class LoadYielder extends Yielder {
	constructor(private readonly _scene: Scene) {
		super();
	}

	override yieldIfDue(): Promise<void> | undefined {
		if (this._scene.isDisposed) {
			throw new SceneClosedError("The scene was closed while it was loaded.");
		}
		return super.yieldIfDue();
	}
}

/**
 * Other programs write material files without ids for their textures. Those keep the ids that they have in the scene: with new
 * ones, each save would change the scene's files.
 */
function keepNumbers<T>(newest: T, known: unknown): T {
	if (Array.isArray(newest) && Array.isArray(known)) {
		return newest.map((part, index) => keepNumbers(part, known[index])) as T;
	}
	if (!isRecord(newest) || !isRecord(known)) {
		return newest;
	}
	const parts = Object.entries(newest).map(([name, part]) => [name, keepNumbers(part, known[name])]);
	return { ...(known.uniqueId !== undefined && { uniqueId: known.uniqueId }), ...Object.fromEntries(parts) };
}

/** The files of animation groups, by the numbers at the end of their names. */
function indexGroupFiles(names: Iterable<string>): ReadonlyMap<number, string[]> {
	const index = new Map<number, string[]>();
	for (const name of names) {
		const [, number] = /^animationGroups\/.*_(\d+)\.json$/.exec(name) ?? [];
		if (number) {
			index.set(Number(number), [...(index.get(Number(number)) ?? []), name]);
		}
	}
	return index;
}

/** One load of a scene folder: gives the kinds of objects access to their files, and records the results. */
export class SceneReader implements SceneLoading {
	readonly rootUrl: string;
	/** Remembers what was read, for the saves to come. */
	readonly files: SceneFiles;
	/** Everything that was made. */
	readonly created: object[] = [];
	/** Names of the files from which objects were made. */
	readonly claimed = new Set<string>();
	/** By the `uniqueId` of the parent, resolved once all kinds are read. Missing parents stay in here. */
	readonly waitingParents = new Map<Node, number>();
	/** Some file was damaged; the console says which. */
	hasFailures = false;
	/** What one file adds to the bar. */
	progressStep = 0;
	readonly yielder: Yielder;

	readonly copies = new Map<string, string[]>();
	/** Their names. */
	readonly copied: { words: string }[] = [];
	readonly splats = new Map<string, PlainRecord>();
	/** The records in the project's material files, by `uniqueId`. */
	materials: StoredMaterials = new Map();
	/** Moved assets that the project's files may still refer to by their old paths. */
	moves: MovedPath[] = [];
	/** Those of them that some file names. */
	readonly namedMoves = new Set<MovedPath>();
	/** New numbers for materials of the scene that no longer follow their files. */
	numbers: Numbers = new Map();
	private _groupFiles: ReturnType<typeof indexGroupFiles> | undefined;

	readonly lists: ObjectLists;

	constructor(
		private readonly _editor: EditorWindow,
		readonly scene: Scene,
		readonly projectPath: string,
		readonly scenePath: string,
		readonly progress: Pick<LoadSceneProgressComponent, "step" | "setName">,
		/** Collects the objects of a linked scene until it is complete. */
		private readonly _linked: AssetContainer | null = null,
		/** For linked scenes: what other links have read. */
		readonly reads: LinkedReads | null = null,
	) {
		this.rootUrl = `${projectPath}/`;
		this.lists = _linked ?? scene;
		// The folder of a linked scene is never written from here.
		this.files = _linked ? new SceneFiles() : getSceneFiles(scene);
		this.yielder = new LoadYielder(scene);
	}

	make<T>(create: () => T): T {
		const { scene, _linked } = this;
		if (!_linked) {
			return create();
		}
		scene.stopCollecting(_linked);
		try {
			return scene.lookOnlyIn([_linked], create);
		} finally {
			scene.resumeCollecting();
		}
	}

	async *read(names: readonly string[]): AsyncGenerator<ReadFile> {
		const lost = names.filter((name) => isShared(name) && this.files.seen?.has(name) === false);
		if (lost.length > 0) {
			const scene = paths.relative(this.projectPath, this.scenePath);
			await restoreShared(
				this.projectPath,
				lost.map((name) => `${scene}/${name}`),
			).catch(() => {}); // who needs it reports that it is missing
		}
		const getVersion = (name: string) => {
			const info = this.files.seen?.get(name);
			return info ? toState(info) : "";
		};
		yield* this.reads?.read(this.scenePath, names, getVersion) ?? readFiles(this.scenePath, names);
	}

	readAssets(extension: string): Promise<AssetRecords> {
		return readAssets(this.projectPath, extension, this.moves);
	}

	readonly noteNamed = (text: string, moves: MovedPath[]): void => {
		for (const move of listNamedMoves(text, moves)) {
			this.namedMoves.add(move);
		}
	};

	/** Remembers the content, so that a save can tell whether the file must change. */
	parse(name: string, content: Uint8Array | Error): PlainRecord {
		// Replace old paths of moved assets in the whole text, including values that this version doesn't know. After the next
		// save, the list of moves is empty.
		const stored = decodeText(content);
		const present = replaceMovedPaths(stored, this.moves);
		present !== stored && this.noteNamed(stored, this.moves);
		const text = chooseFirstVersion(present);
		const record = this.numbers.size > 0 ? renumber(JSON.parse(text), this.numbers) : JSON.parse(text);
		if (typeof record !== "object" || record === null || Array.isArray(record)) {
			throw new Error("it contains no JSON object");
		}
		if (text !== present) {
			this.warn(`"${name}" holds two versions that git could not merge. This scene shows the first one.`);
		}
		if (!this._linked) {
			// A file with two versions counts as changed by others, so that a save moves it to the trash instead of overwriting it.
			this.files.digests.set(name, text === present ? digestFile(name, content as Uint8Array) : Number.NaN); // an error was thrown above
			this.files.rememberText(name, text);
		}
		this._separateCopy(name, record);
		return record;
	}

	getNewest(material: PlainRecord): PlainRecord {
		const stored = this.materials.get(material.uniqueId);
		return stored ? withOwnNames(keepNumbers(stored, material), material) : material;
	}

	async agreeOnMaterials(versions: ReadonlyMap<Material, MaterialVersion[]>): Promise<[Material, MaterialVersion][]> {
		const scene = paths.relative(this.projectPath, this.scenePath);
		const merged = await mergeMaterials(this.projectPath, scene, [...versions.values()]).catch(() => []); // git can't tell
		return [...versions].flatMap(([material, [first]], index): [Material, MaterialVersion][] => {
			const { record, last } = merged[index] ?? { last: first };
			try {
				record && changeLook(material, record);
				return last ? [[material, last]] : [];
			} catch {
				return [[material, first!]]; // it was made from that
			}
		});
	}

	/**
	 * If a file was copied in a file manager, the copy becomes an object with new ids. Children, shadows and animations stay with
	 * the original, whose file has the right name.
	 */
	private _separateCopy(name: string, record: PlainRecord) {
		const [folder, entry] = name.split("/");
		const objects: PlainRecord[] = folder === "meshes" ? (record.meshes ?? record.proxies ?? []) : [record];
		const { id, uniqueId } = objects[0] ?? {};
		const isCopyOf = (own: string) => entry !== own && this.files.seen?.has(`${folder}/${own}`);
		const isNumbered = folder === "animationGroups";
		if (!entry || folder === "lods" || !(isNumbered ? this._isCopiedGroup(name, uniqueId) : isCopyOf(`${id}.json`))) {
			return;
		}
		const numbers = new Map<number, number>();
		const all = [...objects, ...objects.flatMap(({ instances }) => (instances as PlainRecord[] | undefined) ?? [])];
		for (const object of all) {
			const number = UniqueNumber.Get();
			numbers.set(object.uniqueId, number);
			Object.assign(object, { id: Tools.RandomId(), uniqueId: number });
		}
		// Children that the file contains itself follow the new id.
		for (const { metadata } of all.filter(({ metadata }) => numbers.has(metadata?.parentId))) {
			metadata.parentId = numbers.get(metadata.parentId);
		}
		this.copies.set(id, [...(this.copies.get(id) ?? []), objects[0]!.id]);
		this.copied.push({ words: `"${objects[0]!.name}"` });
	}

	private _isCopiedGroup(name: string, uniqueId: number): boolean {
		this._groupFiles ??= indexGroupFiles(this.files.seen?.keys() ?? []);
		const files = this._groupFiles.get(uniqueId) ?? [];
		if (files.length > 1 && name === files[0]) {
			const names = files.map((name) => paths.basename(name)).join(", ");
			this.warn(
				`An animation group is there twice, since two people have changed and renamed it. Remove the one that you don't need: ${names}`,
			);
		}
		return files.length > 0 && !files.includes(name);
	}

	rememberData(object: object, stored: StoredData, content: Uint8Array): void {
		this.files.digests.set(stored.name, digestBytes(content));
		this.files.data.set(object, stored);
	}

	claim(name: string): void {
		this.claimed.add(name);
	}

	/** A damaged file doesn't stop the load of the others. */
	fail(words: string, name: string, error: unknown): void {
		this.hasFailures = true;
		this._editor.layout.console.error(`Failed to load ${words} file "${paths.basename(name)}": ${reasonOf(error)}`);
	}

	warn(message: string): void {
		this._editor.layout.console.warn(message);
	}

	awaitParent(node: Node, parentId: number | undefined): void {
		if (node.metadata) {
			delete node.metadata.parentId;
			if (Object.keys(node.metadata).length === 0) {
				node.metadata = null;
			}
		}
		if (parentId !== undefined) {
			this.waitingParents.set(node, parentId);
		}
	}

	add(object: object): void {
		this.created.push(object);
	}

	step(): void {
		this.progress.step(this.progressStep);
	}
}
