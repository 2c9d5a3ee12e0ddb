import { files, paths, system } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { Breath } from "../../tools/breath.ts";
import { digestBytes, digestText } from "../../tools/digest.ts";
import { FolderTransaction } from "../folder-transaction.ts";
import type { SceneFiles } from "../scene-files.ts";
import { listSceneFiles, type SceneSubfolder } from "../scene-folder.ts";
import type { FileText } from "./records.ts";
import { findStaleFiles, type StaleFiles } from "./stale-files.ts";

const writesAtOnce = 32;

/** Written by others than the save of the scene, or later than the rest. */
const standingFiles = new Set(["attributes.json", "preview.png"]);

/**
 * Collects what a save wants the scene folder to hold, and changes the files that differ. A file that can't be written
 * costs only itself, and then nothing is removed.
 */
export class SceneWriter {
	/** Names that the scene needs, written or not. */
	readonly savedFiles = new Set<string>();
	hasFailures = false;
	readonly breath = new Breath();

	private readonly _transaction: FolderTransaction;
	private readonly _running = new Set<Promise<void>>();
	private _existing = new Set<string>();
	/** Digests that hold once the staged files are in place. */
	private readonly _staged = new Map<string, number>();
	private readonly _onStored = new Map<string, () => void>();
	private readonly _foreign: string[] = [];

	constructor(
		private readonly _editor: EditorWindow,
		readonly scenePath: string,
		readonly relativeScenePath: string,
		readonly files: SceneFiles,
	) {
		this._transaction = new FolderTransaction(scenePath);
	}

	async open(): Promise<void> {
		this._existing = new Set(await listSceneFiles(this.scenePath));
	}

	/** Whether the folder has the file as it was last read or written here. */
	isStored(name: string): boolean {
		return this._existing.has(name) && this.files.own.has(name);
	}

	/** Of a file that can't be read nobody learns anything: it counts as missing. */
	async readJson<T>(name: string, fallback: T): Promise<T> {
		const path = paths.join(this.scenePath, name);
		return this._existing.has(name) ? files.readJson<T>(path).catch(() => fallback) : fallback;
	}

	report(message: string, error?: unknown): void {
		this.hasFailures = true;
		const reason = error === undefined ? "" : `: ${error instanceof Error ? error.message : error}`;
		this._editor.layout.console.error(`${message}${reason}`);
	}

	/** The name of an object's file. Ids come from files, too, and must not lead elsewhere. */
	getName(folder: SceneSubfolder, entry: string): string {
		const name = `${folder}/${entry}`;
		if (!/^[^./\\][^/\\]*$/.test(entry)) {
			throw new Error(`"${entry}" can't be the name of a file`);
		}
		return name;
	}

	/**
	 * Takes the present state of an object, as a text or its pieces, and writes it, if need be, while the caller goes on.
	 * The text may `need` data in other files: when these can't be written, the file stays as it was.
	 */
	async save(
		folder: SceneSubfolder | null,
		entry: string,
		failure: string,
		getText: (need: (data: Promise<void>) => void) => FileText,
	): Promise<void> {
		await this.breath.take();
		try {
			const name = folder ? this.getName(folder, entry) : entry;
			this.savedFiles.add(name);
			const data: Promise<void>[] = [];
			const text = getText((needed) => data.push(needed));
			const digest = typeof text === "string" ? digestText(text) : digestText(...text);
			if (!this._isUpToDate(name, digest)) {
				await this._makeRoom();
				this._track(this._writeWith(data, name, digest, text).catch((error) => this.report(failure, error)));
			}
		} catch (error) {
			this.report(failure, error);
		}
	}

	/** Writes data that other files need. `onStored` runs when they are in the folder for good. */
	saveData(name: string, failure: string, getBytes: () => Uint8Array, onStored: () => void): Promise<void> {
		const write = async () => {
			const bytes = getBytes();
			await this._write(name, digestBytes(bytes), bytes);
			this._onStored.set(name, onStored);
		};
		const result = write().catch((error) => {
			this.report(failure, error);
			throw error;
		});
		this._track(result.catch(() => {}));
		return result;
	}

	/** Waits for all writes that were started. */
	async settle(): Promise<void> {
		await Promise.all(this._running);
	}

	/** Puts everything in place, and takes out what the scene no longer needs. */
	async finish(): Promise<void> {
		await this.settle();
		const { removed, foreign, added } = await this._findStaleFiles();
		const failures = await this._transaction.commit(removed, this._foreign);
		for (const [name, error] of failures) {
			this.report(`"${name}" could not be saved`, error);
			this._staged.delete(name);
			this._onStored.delete(name);
		}
		for (const name of this._foreign.filter((name) => !failures.has(name))) {
			this._editor.layout.console.warn(`"${name}" was changed by another program. That version is in the trash now.`);
		}
		for (const onStored of this._onStored.values()) {
			onStored();
		}
		for (const [name, digest] of this._staged) {
			this.files.digests.set(name, digest);
			this.files.own.add(name);
		}
		// What could not be removed is still ours, and goes with the next save.
		const gone = new Set([...removed.filter((name) => !failures.has(name)), ...foreign]);
		for (const name of gone) {
			this.files.digests.delete(name);
			this.files.own.delete(name);
		}
		this.files.seen = new Set([...this._existing, ...this._staged.keys()].filter((name) => !gone.has(name)));
		this._keepAdded(added);
		this._moveToTrash(foreign);
	}

	close(): Promise<void> {
		return this._transaction.close();
	}

	private _track(write: Promise<void>) {
		const running: Promise<void> = write.finally(() => this._running.delete(running));
		this._running.add(running);
	}

	private async _makeRoom() {
		while (this._running.size >= writesAtOnce) {
			await Promise.race(this._running);
		}
	}

	private _isUpToDate(name: string, digest: number): boolean {
		return this.files.digests.get(name) === digest && this._existing.has(name) && !this.files.kept.has(name);
	}

	private async _writeWith(data: Promise<void>[], name: string, digest: number, text: FileText) {
		const results = await Promise.allSettled(data);
		if (results.every(({ status }) => status === "fulfilled")) {
			await this._write(name, digest, typeof text === "string" ? text : text[0] + new TextDecoder().decode(text[1]));
		}
	}

	private async _write(name: string, digest: number, content: string | Uint8Array) {
		if (this.files.kept.has(name)) {
			throw new Error(`"${name}" holds what could not be read, and stays as it is`);
		}
		if (this._isUpToDate(name, digest)) {
			return;
		}
		let isForeign = false;
		if (this._existing.has(name)) {
			const known = this.files.digests.get(name);
			const path = paths.join(this.scenePath, name);
			const [present, status] = await Promise.all([files.read(path), files.stat(path)]);
			const presentDigest = digestBytes(present);
			if (presentDigest === digest) {
				this._staged.set(name, digest);
				return;
			}
			if (status?.isReadOnly) {
				throw new Error(`"${name}" is read-only`);
			}
			isForeign = known !== undefined && presentDigest !== known;
		}
		await this._transaction.stage(name, content);
		this._staged.set(name, digest);
		// Only now: without something to put in its place, the other version must stay.
		if (isForeign) {
			this._foreign.push(name);
		}
	}

	private async _findStaleFiles(): Promise<StaleFiles> {
		// A file that could not be written may still need those that its old version names.
		if (this.hasFailures) {
			return { removed: [], foreign: [], added: [] };
		}
		const { savedFiles, files, _existing: existing } = this;
		const isNeeded = (name: string) => savedFiles.has(name) || files.kept.has(name) || files.added.has(name) || standingFiles.has(name);
		return findStaleFiles(
			this.scenePath,
			[...existing].filter((name) => !isNeeded(name)),
			files,
		);
	}

	private _keepAdded(names: string[]) {
		if (names.length === 0) {
			return;
		}
		for (const name of names) {
			this.files.added.add(name);
		}
		const objects = names.filter((name) => name.endsWith(".json"));
		this._editor.layout.console.warn(
			`Another window or program has added objects to this scene. They are kept; open the scene again to see them: ${enumerate(objects)}`,
		);
	}

	private _moveToTrash(names: string[]) {
		if (names.length === 0) {
			return;
		}
		const isGone = system.trash(names.map((name) => paths.join(this.scenePath, name)));
		this._editor.layout.console.warn(
			`No part of the scene, ${isGone ? "and moved to the trash" : "but can't be moved to the trash"}: ${enumerate(names)}`,
		);
	}
}

/** Thousands of names would push everything else off the console. */
const enumerate = (names: string[]) => names.slice(0, 10).join(", ") + (names.length > 10 ? ` and ${names.length - 10} more` : "");
