import { paths } from "desktop-shell/page";
import { Observable, type PlainRecord } from "korvale";
import { findAssetFacts } from "../../assets/index.ts";
import { offerSaveAnyway, savePatience, waitForGit } from "../../project/git/git.ts";
import { stageSaved } from "../../project/git/merged-files.ts";
import { findMovedPathsHere, writeAtPresentPath } from "../../project/moves/asset-moves.ts";
import { followMoves, type Moves } from "../../project/moves/follow.ts";
import { followPath, listMovedNames } from "../../project/moves/follow-in-window.ts";
import { findInGit } from "../../project/moves/moves-in-git.ts";
import { takeOwnNumbers, whileNumberedFilesRest } from "../../project/numbered-files.ts";
import {
	broadcastAssetChange,
	type MovedAssets,
	onAssetRewrittenObservable,
	onAssetsMovedObservable,
	type RewrittenAsset,
} from "../../tools/asset-broadcasts.ts";
import { consolePanel } from "../../tools/console-lines.ts";
import { commitTypedText } from "../../tools/dom.ts";
import { listen } from "../../tools/listen.ts";
import { onAssetSavedObservable } from "../../tools/observables.ts";
import { projectConfiguration } from "../../tools/project-root.ts";
import { reasonOf } from "../../tools/reason.ts";
import { noteWriting } from "../../tools/running-writes.ts";
import { toast } from "../../ui/toaster.tsx";
import { lookForUnsavedWork, protectWork } from "../unsaved-work.ts";
import type { AssetFormat } from "./formats.ts";
import { watchAsset } from "./watch.ts";

/*
 * A project file that is being edited, in a window of its own or in a tab. This class reads and saves it, asks about unsaved
 * edits before they are lost, follows the file when it is moved, and watches for changes by others. An editor only defines how to
 * show a content, and what it holds now:
 *
 *     const file = new AssetFile({ path, format: jsonFile, show: (record) => menu.parse(record), collect: () => menu.serialize() });
 *     await file.open();
 *     ...
 *     file.close();
 */

export interface AssetFileOptions<C extends object> {
	/** Absolute. */
	path: string;
	format: AssetFormat<C>;
	/**
	 * Shows a content in place of the previous one: at the start, and when others have changed the file while nothing is unsaved.
	 * Throws if the content can't be edited, and keeps the previous one. True: the same objects only have other values, so that earlier
	 * edits can still be undone.
	 */
	show(content: C): void | boolean | Promise<void>;
	/** The content that a save would write now. There are unsaved edits as long as it differs from the last one that was shown or saved. */
	collect(): C;
	/** Adds data to a save that is derived from the content, such as a thumbnail. */
	complete?(content: C): C | Promise<C>;
	/** Files of the project have moved: update paths in what is being edited. The content of the file is updated automatically. */
	followMoves?(moves: Moves): void;
	/** Shown after a save. */
	savedNotice: string;
	/** The kind of message that tells other windows about a save, together with the content. */
	broadcast?: string;
	/** The tab in which it is edited. */
	tab?: string;
}

export class AssetFile<C extends object> {
	/** Where the file lies now. */
	path: string;
	/** Why the file can't be edited. As long as there is a reason, nothing is ever written. */
	problem: string | null = null;
	/** The file has been read. */
	isOpen = false;
	/** Told when one of these has changed. */
	readonly onChanged = new Observable<void>();

	/** The last known content on the disk. */
	private _stored: C | null = null;
	/** The result of `getState` for it. */
	private _fileState: string | null = null;
	private _ownNumbers: PlainRecord = {};
	/** That content still contains old paths of moved files. */
	private _isBehind = false;
	/** What `collect` returned when nothing was unsaved. */
	private _savedFingerprint = "";
	private _running: Promise<unknown> = Promise.resolve();
	private _waitingSave: Promise<boolean> | null = null;
	/** The content of a running save, in which moved files get their new paths, too. */
	private _saving: C[] = [];
	private _isClosed = false;
	private readonly _stops: (() => void)[] = [];
	/** The id of the notice that tells what others have done. */
	private _warning: string | null = null;
	private _stopWatching = () => {};

	constructor(private readonly _options: AssetFileOptions<C>) {
		this.path = _options.path;
	}

	get name(): string {
		return paths.basename(this.path);
	}

	/** Reads the file. If that fails, `problem` tells why. */
	async open(): Promise<void> {
		const { tab } = this._options;
		this._stops.push(
			listen(onAssetsMovedObservable, (change) => this._follow(change)),
			listen(onAssetRewrittenObservable, (change) => this._followRewriting(change)),
			protectWork({
				tab,
				getName: () => this.name,
				isUnsaved: () => this._runExclusively(async () => this.isUnsaved()),
				save: () => this.save(),
			}),
		);
		await this._runExclusively(async () => {
			try {
				await this._read();
			} catch (error) {
				this.problem = reasonOf(error);
			}
		});
		if (this._isClosed) {
			return;
		}
		this.isOpen = true;
		this._watch();
		this.onChanged.notify();
	}

	/** Call it when the window or tab closes, after the user was asked about unsaved edits. */
	close(): void {
		this._isClosed = true;
		this._stopWatching();
		this._takeWarningBack();
		for (const stop of this._stops.splice(0)) {
			stop();
		}
	}

	isUnsaved(): boolean {
		return this.isOpen && this.problem === null && this._options.format.fingerprint(this._options.collect()) !== this._savedFingerprint;
	}

	/** Runs one save at a time. A call during a save starts another one after it, with the latest edits. */
	save(): Promise<boolean> {
		if (!this.isOpen || this.problem !== null) {
			return Promise.resolve(false);
		}
		commitTypedText();
		if (!this._waitingSave) {
			const endWriting = noteWriting();
			this._waitingSave = this._runExclusively(() => {
				this._waitingSave = null;
				return this._save();
			}).finally(endWriting);
		}
		return this._waitingSave;
	}

	/** Reading and writing never overlap. */
	private _runExclusively<T>(work: () => Promise<T>): Promise<T> {
		const done = this._running.then(work);
		this._running = done.catch(() => {});
		return done;
	}

	private async _read(): Promise<void> {
		const { format, show } = this._options;
		const fileState = await format.getState(this.path);
		const content = await this._load();
		if (this._isClosed) {
			return;
		}
		await show(structuredClone(content));
		this._remember(fileState, content);
		this.problem = null;
	}

	/** The file may still contain old paths of moved files. */
	private async _load(): Promise<C> {
		const content = await this._options.format.read(this.path);
		const moves = await findMovedPathsHere();
		this._isBehind = this._rename(content, new Map(moves));
		return content;
	}

	/** Returns whether the content names any of what has moved. */
	private _rename(content: C, moves: Moves): boolean {
		const { fingerprint } = this._options.format;
		const before = moves.size > 0 && fingerprint(content);
		followMoves([content], moves);
		return moves.size > 0 && fingerprint(content) !== before;
	}

	private _remember(fileState: string | null, stored: C, fingerprint = this._options.format.fingerprint(this._options.collect())) {
		this._fileState = fileState;
		this._stored = stored;
		this._savedFingerprint = fingerprint;
		lookForUnsavedWork();
	}

	private async _save(): Promise<boolean> {
		const { collect, complete, broadcast, savedNotice } = this._options;
		try {
			// A copy: edits go on while it is written, and are in the next save.
			const collected = structuredClone(collect());
			this._saving = [collected];
			const content = (await complete?.(collected)) ?? collected;
			this._saving.push(content);
			await this._followGit();
			const write = () =>
				writeAtPresentPath(this.path, async (path) => {
					this._goTo(path);
					return this._write(collected, { ...content, ...(await this._findOwnNumbers()) });
				});
			const project = projectConfiguration.path;
			const written = await (project && findAssetFacts(this.path)?.foundBy
				? whileNumberedFilesRest(paths.dirname(project), write)
				: write());
			toast.success(savedNotice, written?.description ? { description: written.description } : undefined);
			onAssetSavedObservable.notify();
			if (broadcast && written) {
				broadcastAssetChange(broadcast, this.path, written.content);
			}
			return true;
		} catch (error) {
			toast.error(`"${this.name}" could not be saved`, {
				description: `${reasonOf(error)}. The file is as it was, and your edits are still here.`,
				...offerSaveAnyway(error, () => this.save()),
			});
			return false;
		} finally {
			this._saving = [];
		}
	}

	/** A file that was copied by hand is one of its own from its first save on. The window still has the numbers of the original. */
	private async _findOwnNumbers(): Promise<PlainRecord> {
		const project = projectConfiguration.path;
		const { path } = this;
		if (project && findAssetFacts(path)?.foundBy) {
			const { format } = this._options;
			const isCurrent = (await format.getState(path)) === this._fileState;
			const numbers = await takeOwnNumbers(paths.dirname(project), path);
			if (numbers) {
				this._ownNumbers = numbers;
				this._fileState = isCurrent ? await format.getState(path) : this._fileState;
			}
		}
		return this._ownNumbers;
	}

	/** A pull may be about to change the file, and others may have renamed it. */
	private async _followGit(): Promise<void> {
		const project = projectConfiguration.path && paths.dirname(projectConfiguration.path);
		if (project) {
			await waitForGit(project, savePatience);
			this._goTo(await findInGit(project, this.path));
		}
	}

	/** Returns what the file holds now, and what the user must know of it; null if there was nothing to write. */
	private async _write(collected: C, content: C): Promise<{ content: C; description?: string } | null> {
		const { format, complete } = this._options;
		const { path } = this;
		const fileState = await format.getState(path);
		const isSaved = !this._isBehind && format.fingerprint(collected) === this._savedFingerprint;
		if (!complete && isSaved && fileState !== null && fileState === this._fileState) {
			// Without an edit the file isn't rewritten, even if another program has formatted it differently.
			return null;
		}
		const isOthers = fileState !== null && fileState !== this._fileState && !(await this._isKnown());
		const merged = isOthers ? await this._merge(content) : null;
		const joined = merged ? (merged.value as C) : content; // merging contents gives one
		const isContested = isOthers && merged?.conflicts.length !== 0;
		await format.write(path, joined, isContested);
		const project = projectConfiguration.path;
		project && (await stageSaved(paths.dirname(project), consolePanel));
		this._isBehind = false;
		const isShown = format.fingerprint(joined) === format.fingerprint(content);
		// As long as the window lacks what others have changed, that counts as new.
		this._remember(isShown ? await format.getState(path) : null, content, format.fingerprint(collected));
		if (isShown) {
			this._takeWarningBack();
		} else {
			await this._followDisk();
		}
		const description = isContested
			? "Others had changed the same. Their version is in the trash."
			: "Others had changed the file, too. It has the changes of both.";
		return { content: joined, ...(isOthers && { description }) };
	}

	private async _merge(ours: C) {
		const theirs = await this._load().catch(() => null);
		return theirs && this._stored && this._options.format.merge?.({ before: this._stored, theirs, ours });
	}

	/** The file was only reformatted, or has new paths of moved files, like this window. */
	private async _isKnown(): Promise<boolean> {
		const { fingerprint } = this._options.format;
		const content = await this._load().catch(() => null);
		return content !== null && this._stored !== null && fingerprint(content) === fingerprint(this._stored);
	}

	private _warn(text: string, description: string): void {
		this._warning ??= crypto.randomUUID();
		toast.warning(text, { id: this._warning, description, duration: Number.POSITIVE_INFINITY, closeButton: true });
	}

	/** The next warning gets a new id: one that reuses the id of a notice that is just closing would close with it, unread. */
	private _takeWarningBack(): void {
		if (this._warning !== null) {
			toast.dismiss(this._warning);
			this._warning = null;
		}
	}

	private _watch(): void {
		this._stopWatching();
		this._stopWatching = watchAsset(this.path, this._options.format.isFolder, () => void this._runExclusively(() => this._followDisk()));
	}

	private async _followDisk(): Promise<void> {
		const fileState = await this._options.format.getState(this.path);
		if (this._isClosed || fileState === this._fileState) {
			return;
		}
		if (fileState === null) {
			this._fileState = null;
			this._warn(`"${this.name}" is gone`, "A save here writes it again.");
			return;
		}
		if (this.problem === null && (await this._isKnown())) {
			this._fileState = fileState;
			this._takeWarningBack();
			return;
		}
		if (this.isUnsaved()) {
			this._warn(
				`Others have changed "${this.name}"`,
				this._options.format.merge
					? "A save here keeps the changes of both. Where these are of the same, yours stay, and their version goes to the trash."
					: "A save here replaces their version, which goes to the trash.",
			);
			return;
		}
		try {
			await this._read();
			this._takeWarningBack();
		} catch (error) {
			if (this.problem === null) {
				this._warn(`Others have changed "${this.name}", and it can't be shown`, `${reasonOf(error)}. Here you see the version before.`);
			} else {
				this.problem = reasonOf(error);
			}
		}
		this.onChanged.notify();
	}

	/** The editor has the same content already: the file only spells it differently. */
	private _followRewriting({ path, before, after }: RewrittenAsset): void {
		const { format, collect } = this._options;
		const fingerprint = (record: PlainRecord | null) => record && format.fingerprint(record as C); // that content comes from this file
		if (path === this.path && this._stored && fingerprint(before) === format.fingerprint(this._stored)) {
			this._stored = after as C;
			const present = this.problem === null && format.fingerprint(collect());
			this._savedFingerprint = present === fingerprint(after) ? present : this._savedFingerprint;
		}
	}

	private _follow(change: MovedAssets): void {
		const { format, collect, followMoves: followInEditor } = this._options;
		const moves = listMovedNames(change);
		const wasUnsaved = this.isUnsaved();
		this._isBehind = (this._stored !== null && this._rename(this._stored, moves)) || this._isBehind;
		followMoves(this._saving, moves);
		if (this.problem === null) {
			followInEditor?.(moves);
			if (!wasUnsaved) {
				this._savedFingerprint = format.fingerprint(collect());
			}
		}
		this._goTo(followPath(this.path, change));
	}

	private _goTo(path: string): void {
		if (path !== this.path) {
			this._takeWarningBack();
			this.path = path;
			this._watch();
			this.onChanged.notify();
		}
	}
}
