import { type FileInfo, files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import type {
	AssetCopies,
	AssetRecords,
	CopiesInFile,
	FileText,
	Need,
	OthersVersion,
	SceneSaving,
} from "../../kinds/files/scene-file-kind.ts";
import { isRecord } from "../../kinds/files/unread-values.ts";
import { digestBytes, digestFile, digestText } from "../../tools/digest.ts";
import { reasonOf } from "../../tools/reason.ts";
import { Yielder } from "../../tools/yielder.ts";
import { detectExternalChanges, type ExternalChanges } from "../external-changes.ts";
import { FolderTransaction, NothingWritableError } from "../folder-transaction.ts";
import { isUntouched } from "../material-files.ts";
import { findMovedPaths } from "../moves/asset-moves.ts";
import { replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import { parseVersions } from "../parse-versions.ts";
import { readAssets } from "../read-assets.ts";
import type { SceneFiles } from "../scene-files.ts";
import { isMergedDecalFile, standingFiles } from "../scene-folder.ts";
import { ExternalVersions } from "./external-versions.ts";
import { describeExternalChanges, describeFiles, reportEmptiedFolder, reportExternalChanges } from "./report-external-changes.ts";
import { findStaleFiles } from "./stale-files.ts";

const writesAtOnce = 32;

const digestPieces = (text: FileText) => (typeof text === "string" ? digestText(text) : digestText(...text));

const toText = (text: FileText) => (typeof text === "string" ? text : text[0] + new TextDecoder().decode(text[1]));

/** No file is to blame, and none can be written. */
function endsAll(error: unknown): error is Error {
	const { code, message = "" } = error as { code?: string; message?: string };
	return error instanceof NothingWritableError || /^(ENOSPC|EDQUOT|EROFS)\b/.test(code ?? message);
}

/**
 * Collects what a save wants the scene folder to hold, and changes the files that differ. A file that can't be written
 * costs only itself. What others have written since this window last looked stays where nobody has edited the object here;
 * where somebody has, it goes to the trash.
 */
export class SceneWriter implements SceneSaving {
	/** Names that the scene needs, written or not. */
	readonly savedFiles = new Set<string>();
	hasFailures = false;
	readonly yielder = new Yielder();
	readonly assetCopies: AssetCopies = new Map();
	readonly isAsInAsset = isUntouched;

	private readonly _transaction: FolderTransaction;
	private readonly _running = new Set<Promise<void>>();
	private _changes!: ExternalChanges;
	/** Digests that are right once the staged files are in place. */
	private readonly _staged = new Map<string, number>();
	private readonly _onStored = new Map<string, () => void>();
	private readonly _foreign = new Set<string>();
	/** Their previous versions stay. */
	private readonly _failed = new Set<string>();
	private readonly _others: ExternalVersions;
	private _endsAll: Error | null = null;
	private _wasEmptied = false;

	constructor(
		private readonly _editor: EditorWindow,
		readonly scenePath: string,
		readonly relativeScenePath: string,
		readonly files: SceneFiles,
		private readonly _projectPath: string,
	) {
		this._transaction = new FolderTransaction(scenePath);
		this._others = new ExternalVersions(scenePath, files.theirs);
	}

	async open(): Promise<void> {
		this._changes = await detectExternalChanges(this.scenePath, this.files);
		await this.yielder.yieldNow();
		if ([...this._changes.present.keys()].every((name) => standingFiles.has(name))) {
			// Nobody empties a scene object by object: the folder was lost, and gets everything anew.
			this._wasEmptied = this.files.own.size > 0;
			this.files.forget();
			this._changes = { ...this._changes, changed: [], gone: [], added: [] };
		}
	}

	async readAssets(extension: string): Promise<AssetRecords> {
		return readAssets(this._projectPath, extension, await findMovedPaths(this._projectPath));
	}

	/** Whether the folder has the file as it was last read or written here. */
	isStored(name: string): boolean {
		return this._changes.present.has(name) && this.files.own.has(name) && !this.files.theirs.has(name);
	}

	/** What others have made of a file since it was read or written here; null when nobody has changed it, or nobody can read it. */
	async readOthersText(name: string): Promise<string | null> {
		return this.files.theirs.get(name) == null ? null : files.readText(paths.join(this.scenePath, name)).catch(() => null);
	}

	async readOthers(name: string, unordered: readonly string[]): Promise<OthersVersion | null> {
		const text = await this.readOthersText(name);
		if (text === null) {
			return null;
		}
		try {
			const record = parseVersions(text, unordered);
			const isPrevious = (text: string) => digestText(text) === this.files.digests.get(name);
			return isRecord(record) ? { record, isPrevious, accept: () => this.acceptTheirs(name) } : null;
		} catch {
			return null;
		}
	}

	/** Of a file that can't be read nobody learns anything: it counts as missing. */
	async readJson<T>(name: string, fallback: T): Promise<T> {
		const path = paths.join(this.scenePath, name);
		return this._changes.present.has(name) ? files.readJson<T>(path).catch(() => fallback) : fallback;
	}

	report(message: string, error?: unknown): void {
		this.hasFailures = true;
		if (endsAll(error)) {
			this._endsAll ??= error;
			return;
		}
		const reason = error === undefined ? "" : `: ${reasonOf(error)}`;
		this._editor.layout.console.error(`${message}${reason}`);
	}

	/** The name of an object's file. Ids come from files, too, and must not lead elsewhere. */
	getName(folder: string, entry: string): string {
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
		folder: string | null,
		entry: string,
		failure: string,
		getText: (need: Need) => FileText,
		copies?: CopiesInFile,
	): Promise<void> {
		await this.yielder.yieldIfDue();
		try {
			const name = folder ? this.getName(folder, entry) : entry;
			this.savedFiles.add(name);
			const data: Promise<void>[] = [];
			const need = (needed: Promise<void>) => {
				data.push(needed);
				this._others.need(needed);
			};
			const text = this._others.collectNeeds(name, () => getText(need));
			const digest = digestPieces(text);
			const theirs = this.files.theirs.get(name);
			const saysAsBefore = (withEdited: boolean) => this._saysAsBefore(name, copies?.getFormerText(withEdited) ?? null);
			if (this._saysAsBefore(name, text, digest) || (theirs !== undefined && saysAsBefore(false))) {
				this._keepAsUntouched(name, digest);
			}
			if (this._isUpToDate(name, digest)) {
				return;
			}
			const write = () => this._writeWith(data, name, digest, text).catch((error) => this._fail(name, failure, error));
			if (this.files.theirs.has(name)) {
				this._others.setText(name, () => toText(text));
			}
			if (this._isUntouched(name, digest)) {
				this._others.leave(name, write);
			} else if (copies?.join && theirs != null && theirs !== digest && saysAsBefore(true)) {
				this._others.leave(name, write, { digest, join: copies.join });
			} else {
				await this._makeRoom();
				this._track(write());
			}
		} catch (error) {
			this.report(failure, error);
		}
	}

	/** Writes data that other files need. `onStored` runs when they are in the folder for good. */
	saveData(name: string, failure: string, getBytes: () => Uint8Array, onStored: () => void): Promise<void> {
		const write = async () => {
			const bytes = getBytes();
			const digest = digestBytes(bytes);
			const store = async () => {
				await this._write(name, digest, bytes);
				this._onStored.set(name, onStored);
			};
			if (this._isUntouched(name, digest)) {
				this._others.leave(name, () => store().catch((error) => this._fail(name, failure, error)));
			} else {
				await store();
			}
		};
		const result = write().catch((error) => {
			this._fail(name, failure, error);
			throw error;
		});
		this._track(result.catch(() => {}));
		return this._others.nameData(name, result);
	}

	/** Waits for all writes that were started. Throws when nothing can be written. */
	async settle(): Promise<void> {
		await Promise.all(this._running);
		if (this._endsAll) {
			throw new Error(`Nothing of the scene was saved: ${this._endsAll.message}`);
		}
	}

	/** Puts everything in place, and takes out what the scene no longer needs. */
	async finish(): Promise<void> {
		await this.settle();
		await this._others.joinEdits(async (name) => (await this.readOthers(name, []))?.record ?? null);
		await this._others.settle((name) => this._staged.has(name));
		await this.settle();
		const joined = this._others.getJoined();
		for (const [name, { text }] of joined) {
			if (digestText(text) !== this.files.theirs.get(name)) {
				await this._stageJoined(name, text).catch((error) => this._fail(name, `"${name}" could not be saved`, error));
			}
		}
		await this.settle();
		const { present } = this._changes;
		const unwanted = [...present.keys()].filter((name) => !this.savedFiles.has(name) && !standingFiles.has(name));
		const left = this._others.getLeft();
		const stale = await findStaleFiles(this.scenePath, unwanted, this.files, [...left, ...this._failed]);
		// Damaged since before the scene was opened. Of all damaged files, saves replace only this one.
		const isUnread = (name: string) =>
			name === "config.json" && !this.files.digests.has(name) && !this.files.theirs.has(name) && !this._changes.added.includes(name);
		const isNews = (name: string) => this._changes.changed.includes(name) || this._changes.gone.includes(name);
		const report = await describeExternalChanges(this.scenePath, {
			left: left.filter((name) => !joined.has(name) && isNews(name)),
			joined: [...joined.keys()].filter(isNews),
			replaced: [...[...this._foreign].filter((name) => !isUnread(name)), ...stale.contested],
			unreadable: [...this._foreign].filter(isUnread),
			added: stale.added,
			dropped: stale.foreign,
		});
		const removed = [...stale.removed, ...stale.contested, ...stale.foreign];
		const foreign = new Set([...this._foreign, ...stale.contested, ...stale.foreign]);
		const { written, failures, overtaken } = await this._transaction.commit(present, removed, foreign);
		report.replaced.push(...(await describeFiles(this.scenePath, overtaken)));
		for (const [name, error] of failures) {
			if (stale.foreign.includes(name)) {
				this._editor.layout.console.warn(`Not part of the scene, but can't be moved to the trash: ${name}`);
				this._failed.add(name);
			} else {
				this._fail(name, `"${name}" could not be ${removed.includes(name) ? "removed" : "saved"}`, error);
			}
		}
		this._remember(written, removed, stale.added);
		reportExternalChanges(this._editor, report, failures);
		if (this._wasEmptied) {
			reportEmptiedFolder(this._editor);
		}
	}

	async close(): Promise<void> {
		// After a failure some still write into the folder that goes now.
		await Promise.allSettled(this._running);
		await this._transaction.close();
	}

	/** Others' version of a file has become part of ours, and may be replaced. */
	acceptTheirs(name: string): void {
		this.files.digests.set(name, this.files.theirs.get(name) ?? Number.NaN);
		this.files.theirs.delete(name);
	}

	/** What can be read of a file has become part of ours. The file itself goes to the trash. */
	replaceDamaged(name: string): void {
		this.files.digests.delete(name);
		this.files.theirs.delete(name);
	}

	private _track(write: Promise<unknown>) {
		const running: Promise<void> = write.then(() => void this._running.delete(running));
		this._running.add(running);
	}

	private async _makeRoom() {
		while (this._running.size >= writesAtOnce) {
			await Promise.race(this._running);
		}
	}

	/**
	 * Whether the file held this when it was last read or written here. Records name assets, and files beside them with the scene's
	 * folder: these may have had other names.
	 */
	private _saysAsBefore(name: string, text: FileText | null, digest = text && digestPieces(text)): boolean {
		const { previousPath, movedByOthers, digests, theirs } = this.files;
		const known = digests.get(name);
		const moves = theirs.has(name) ? movedByOthers : [];
		if (text === null || known === digest || (previousPath === null && moves.length === 0)) {
			return text !== null && known === digest;
		}
		const present = toText(text);
		const renamed = previousPath === null ? present : present.replaceAll(this.relativeScenePath, previousPath);
		return digestText(replaceMovedPaths(renamed, moves)) === known;
	}

	private _keepAsUntouched(name: string, digest: number) {
		const { theirs, digests } = this.files;
		digests.set(name, digest);
		if (theirs.get(name) === digest) {
			theirs.delete(name);
		}
	}

	private _isUpToDate(name: string, digest: number): boolean {
		return this.files.digests.get(name) === digest && this._changes.present.has(name) && !this.files.theirs.has(name);
	}

	/** Somebody else has changed the file, and nobody here the object. A scene without settings is none. */
	private _isUntouched(name: string, digest: number): boolean {
		return this.files.theirs.has(name) && this.files.digests.get(name) === digest && name !== "config.json";
	}

	private async _writeWith(data: Promise<void>[], name: string, digest: number, text: FileText) {
		const results = await Promise.allSettled(data);
		if (results.every(({ status }) => status === "fulfilled")) {
			await this._write(name, digest, toText(text));
		} else {
			this._failed.add(name);
		}
	}

	private async _write(name: string, digest: number, content: string | Uint8Array) {
		if (this._isUpToDate(name, digest) || this._endsAll) {
			return;
		}
		let isForeign = false;
		if (this._changes.present.has(name)) {
			const path = paths.join(this.scenePath, name);
			const [present, status] = await Promise.all([files.read(path).catch(() => null), files.stat(path)]);
			const presentDigest = present && digestFile(name, present);
			if (presentDigest === digest) {
				this._staged.set(name, digest);
				return;
			}
			if (status?.isReadOnly) {
				throw new Error(`"${name}" is read-only`);
			}
			// What was never read here may be anybody's work.
			isForeign =
				status !== null && !isMergedDecalFile(name) && (presentDigest !== this.files.digests.get(name) || this.files.kept.has(name));
		}
		await this._transaction.stage(name, content);
		this._staged.set(name, digest);
		// Only now: without something to replace it with, the other version must stay.
		if (isForeign) {
			this._foreign.add(name);
		}
	}

	private async _stageJoined(name: string, text: string) {
		if ((await files.stat(paths.join(this.scenePath, name)))?.isReadOnly) {
			throw new Error("it is read-only");
		}
		await this._transaction.stage(name, text);
	}

	private _fail(name: string, message: string, error: unknown) {
		this._failed.add(name);
		this._staged.delete(name);
		this._onStored.delete(name);
		this.report(message, error);
	}

	/** What could not be removed is still ours, and goes with the next save. */
	private _remember(written: ReadonlyMap<string, FileInfo>, removed: string[], added: string[]) {
		const { files } = this;
		for (const onStored of this._onStored.values()) {
			onStored();
		}
		for (const [name, digest] of this._staged) {
			files.digests.set(name, digest);
			files.own.add(name);
			files.theirs.delete(name);
			files.kept.delete(name);
		}
		for (const [name, { digest, text }] of this._others.getJoined()) {
			if (!this._failed.has(name)) {
				files.digests.set(name, digest);
				files.theirs.set(name, digestText(text));
			}
		}
		const seen = new Map(this._changes.present);
		for (const [name, facts] of written) {
			seen.set(name, facts);
		}
		// Others may have removed what was removed here, too. Should they bring it back, it is theirs.
		const gone = [...files.own].filter((name) => !this.savedFiles.has(name) && !this._changes.present.has(name));
		for (const name of [...gone, ...removed.filter((name) => !this._failed.has(name))]) {
			seen.delete(name);
			files.digests.delete(name);
			files.own.delete(name);
			files.theirs.delete(name);
		}
		files.seen = seen;
		files.previousPath = null;
		files.movedByOthers = [];
		files.assetCopies = this.assetCopies;
		for (const name of added) {
			files.added.add(name);
		}
	}
}
