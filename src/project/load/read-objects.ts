import { paths } from "desktop-shell/page";
import type { Node, PlainRecord, Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { replaceMovedPaths } from "../../tools/assets/replace-paths.ts";
import { digestBytes } from "../../tools/digest.ts";
import type { SceneSubfolder } from "../scene-folder.ts";
import { awaitParent, reportFailedFile, type SceneReader, type SceneReaderOptions } from "./options.ts";
import { decodeText, readFiles } from "./read-files.ts";
import { SceneMark } from "./scene-mark.ts";

/** How the files of one folder become objects. To add a kind: such a row, and its reader in scene.ts. */
export interface ObjectKind<T extends object> {
	folder: SceneSubfolder;
	/** What messages call it. */
	words: string;
	/** Nothing: the record yields no object. */
	parse(record: PlainRecord, scene: Scene, options: SceneReaderOptions, editor: EditorWindow): T | null | undefined;
	/** Has a unique number and a parent, as all nodes. */
	isNode?: boolean;
	/** The list of the load's result that takes the objects. */
	getList?(options: SceneReaderOptions): T[];
}

/** Parses the content of a file and remembers it, so that a save can tell whether the file must change. */
export function parseRecord(name: string, content: Uint8Array | Error, { files, assetsCache }: SceneReaderOptions): PlainRecord {
	// At once and everywhere: the next save forgets the moves, and what still had an old path would bring it back.
	const record: unknown = JSON.parse(replaceMovedPaths(decodeText(content), Object.entries(assetsCache)));
	if (typeof record !== "object" || record === null || Array.isArray(record)) {
		throw new Error("it holds no record");
	}
	files.digests.set(name, digestBytes(content as Uint8Array)); // an error was thrown above
	return record;
}

/** Hidden files belong to others. */
export const isVisibleName = (name: string) => !name.startsWith(".");

/** Makes a reader: all files one by one, in the order of the folder, which becomes the order of the scene's list. */
export function createReader<T extends object>(kind: ObjectKind<T>): SceneReader {
	return async (editor, names, scene, options) => {
		const folder = paths.join(options.scenePath, kind.folder);
		const visibleNames = names.filter(isVisibleName);
		let index = 0;
		for await (const { content } of readFiles(visibleNames.map((name) => paths.join(folder, name)))) {
			const entry = visibleNames[index++]!;
			const name = `${kind.folder}/${entry}`;
			const mark = new SceneMark(scene);
			try {
				const record = parseRecord(name, content, options);
				const object = kind.parse(record, scene, options, editor);
				if (object) {
					if (kind.isNode) {
						configureNode(object as T & Node, record, options); // the kind says so
					}
					kind.getList?.(options).push(object);
					options.claimed.add(name);
				} else if (kind.isNode) {
					// A kind that is not known here.
					options.unread.add(name);
				}
			} catch (error) {
				mark.disposeNewer();
				reportFailedFile(editor, kind.words, name, error, options);
			}
			options.progress.step(options.progressStep);
			await options.breath.take();
		}
	};
}

function configureNode(node: Node, record: PlainRecord, options: SceneReaderOptions) {
	node.uniqueId = record.uniqueId ?? node.uniqueId;
	awaitParent(node, record.metadata?.parentId, options);
}
