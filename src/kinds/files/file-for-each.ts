import { createHelperScene, Node, NullEngine, type ObjectLists, type PlainRecord, type Scene, TransformNode } from "korvale";
import { keepOrder } from "./merge/merge.ts";
import { mergeRules } from "./merge/rules.ts";
import { restoreMissingReferences } from "./missing-references.ts";
import { readEach } from "./read-each.ts";
import { nameParent, toFileText } from "./records.ts";
import type { SceneFileKind, SceneLoading } from "./scene-file-kind.ts";
import { RecordWatch } from "./unread-values.ts";

/** What can be written into a file of its own. */
interface StoredObject {
	id: string;
	name?: string;
	serialize(): PlainRecord;
}

interface FileForEach<T extends StoredObject> {
	/** The subfolder of their files. */
	folder: string;
	/** What messages call one of them. */
	words: string;
	/** Runs before the files are read, if there are any. May return what replaces their records. */
	startLoading?(loading: SceneLoading): Promise<((record: PlainRecord) => Promise<PlainRecord>) | undefined>;
	/** Null: nothing comes of the record, and its file stays. */
	read(record: PlainRecord, loading: SceneLoading): T | null;
	/** The name of an object's file, when it isn't its `id`. */
	getEntry?(object: T): string;
	/** What the file holds, when it isn't just the object's own record. */
	write?(object: T): PlainRecord;
	/** A short text that differs whenever the file would: for objects of which the whole text is long. */
	summarize?(object: T): string;
	/** What messages call this one, when `words` and its name say too little. */
	describe?(object: T): string;
	/** One line for the whole record: long lists of numbers tell a reader nothing. */
	isDense?: boolean;
}

/** Stores a kind of object in the usual way: each in a file of its own, named after its `id`. */
export function fileForEach<T extends StoredObject>(kind: FileForEach<T>): SceneFileKind<T> {
	const { folder, words, read } = kind;
	const write = (object: T) => {
		const record = kind.write ? kind.write(object) : serialize(object);
		restoreMissingReferences(object, record);
		return record;
	};
	const watch = new RecordWatch<T>((record) => read(record, createScratch()), write, isLink);
	return {
		folders: [folder],
		async load(entries, loading) {
			const names = entries.map((entry) => `${folder}/${entry}`);
			const renew = names.length > 0 ? await kind.startLoading?.(loading) : undefined;
			await readEach(names, words, loading, async (stored, name) => {
				const record = renew ? await renew(stored) : stored;
				const object = watch.read(
					record,
					(valid) => loading.make(() => read(valid, loading)),
					(error) => loading.fail(words, name, error),
				);
				if (object instanceof Node) {
					loading.awaitParent(object, record.metadata?.parentId ?? record.parentId);
				}
				if (object) {
					loading.claim(name);
					loading.add(object);
				}
			});
		},
		startSaving: (saving) => ({
			async save(object) {
				const entry = kind.getEntry?.(object) ?? `${object.id}.json`;
				const failure = `Failed to write ${kind.describe?.(object) ?? `${words} ${object.name}`}`;
				const toText = kind.isDense ? JSON.stringify : toFileText;
				const getText = () => {
					const record = write(object);
					const hasLists = Object.keys(record).some((key) => mergeRules.unordered.has(key) && record[key]?.length > 1);
					return toText(hasLists ? keepOrder(saving.getFormer(`${folder}/${entry}`), record) : record);
				};
				await saving.save(folder, entry, failure, getText, { summarize: kind.summarize && (() => kind.summarize!(object)) });
			},
		}),
	};
}

/** Makes nodes of one class, whatever else a damaged record may name. */
export const readNodeOf =
	<T extends TransformNode>(type: string) =>
	({ parentId: _, ...record }: PlainRecord, { scene, rootUrl }: SceneLoading) =>
		TransformNode.Parse({ ...record, type }, scene, rootUrl) as T; // registered with the engine under this name

/** Keys that are resolved once all kinds are read. */
const isLink = (key: string) => key === "parentId" || key === "metadata";

let scratch: Scene | undefined;

/** A load into a scene of its own, for objects that only exist to be serialized, to learn what a kind writes. */
export function createScratch(): SceneLoading {
	scratch ??= createHelperScene(new NullEngine());
	return { scene: scratch, lists: scratch as ObjectLists, rootUrl: "" } as SceneLoading; // no reader asks for more to make an object of a record
}

function serialize(object: StoredObject): PlainRecord {
	const record = object.serialize();
	if (object instanceof Node) {
		nameParent(object, record);
	}
	return record;
}
