import { paths } from "desktop-shell/page";
import type { ReadFile } from "../../kinds/files/scene-file-kind.ts";
import { digestBytes } from "../../tools/digest.ts";
import type { StoredMaterials } from "../material-files.ts";
import { readFiles } from "./read-files.ts";

/** Scenes that are only linked once needn't stay in memory. */
const maxBytes = 2 ** 28;

/** Files whose vertices a mesh still has, by path: a house that is dropped later shares them, too. */
const living = new Map<string, WeakRef<ArrayBuffer>>();

/** The content itself, out of the buffer of all that arrived together: numbers must begin at whole words. */
function findLiving(path: string, read: Uint8Array): Uint8Array {
	const known = living.get(path)?.deref();
	// A script may have changed them in place.
	if (known?.byteLength === read.length && digestBytes(new Uint8Array(known)) === digestBytes(read)) {
		return new Uint8Array(known);
	}
	const content = read.slice();
	if (!path.endsWith(".json")) {
		living.set(path, new WeakRef(content.buffer));
	}
	return content;
}

/**
 * What was read for the links of a scene, while they are filled one after the other: a house that is linked forty times is read once.
 * Its copies also share the memory of their vertices, which are views of the files.
 */
export class LinkedReads {
	/** The oldest first. */
	private readonly _contents = new Map<string, Uint8Array>();
	private _bytes = 0;
	private _materials: Promise<StoredMaterials> | undefined;

	constructor() {
		for (const [path, content] of living) {
			if (!content.deref()) {
				living.delete(path);
			}
		}
	}

	/** Those in the project's material files. */
	readMaterials(read: () => Promise<StoredMaterials>): Promise<StoredMaterials> {
		this._materials ??= read();
		return this._materials;
	}

	/** `getVersion`: the state of a file when its folder was listed. */
	async *read(folder: string, names: readonly string[], getVersion: (name: string) => string): AsyncGenerator<ReadFile> {
		const toKey = (name: string) => `${paths.join(folder, name)} ${getVersion(name)}`;
		const unread = names.filter((name) => !this._contents.has(toKey(name)));
		if (unread.length === 0) {
			yield* names.map((name) => ({ name, content: this._contents.get(toKey(name))! })); // none is missing
			return;
		}
		for await (const { name, content } of readFiles(folder, names)) {
			yield { name, content: content instanceof Error ? content : this._keep(toKey(name), findLiving(paths.join(folder, name), content)) };
		}
	}

	private _keep(key: string, content: Uint8Array): Uint8Array {
		this._contents.set(key, content);
		this._bytes += content.length;
		for (const [oldest, { length }] of this._contents) {
			if (this._bytes <= maxBytes) {
				break;
			}
			this._contents.delete(oldest);
			this._bytes -= length;
		}
		return content;
	}
}
