import { paths } from "desktop-shell/page";
import { Observable, type PlainRecord } from "korvale";
import { findMovedPathsHere } from "../../project/moves/asset-moves.ts";
import { followMoves, type Moves } from "../../project/moves/follow.ts";
import { followPath, listMovedNames } from "../../project/moves/follow-in-window.ts";
import {
	broadcastAssetChange,
	type MovedAssets,
	onAssetRewrittenObservable,
	onAssetsMovedObservable,
	type RewrittenAsset,
} from "../../tools/asset-broadcasts.ts";
import { commitTypedText } from "../../tools/dom.ts";
import { listen } from "../../tools/listen.ts";
import { reasonOf } from "../../tools/reason.ts";
import { noteWriting } from "../../tools/running-writes.ts";
import { toast } from "../../ui/toaster.tsx";
import { lookForUnsavedWork, protectWork } from "../unsaved-work.ts";
import type { AssetFormat } from "./formats.ts";
import { watchAsset } from "./watch.ts";

/*
 * A file of the project while somebody edits it, in a window of its own or in a tab. It reads and saves, asks about unsaved
 * edits before they are lost, goes where the file is moved, and keeps an eye on what others do to it. The editor says only
 * how it shows a content and what it holds now:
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
	 * Takes a content in place of the one before: at the start, and when others have changed the file while nothing is unsaved.
	 * Throws for one that can't be edited, and then keeps the one before.
	 */
	show(content: C): void | Promise<void>;
	/** What a save would write now. Unsaved is whatever makes this another content than the last one that was shown or saved. */
	collect(): C;
	/** For a save adds what is made of the content, and no edit: a thumbnail, compiled data. */
	complete?(content: C): C | Promise<C>;
	/** Files of the project have moved: lets what is edited name them by their new paths. Contents themselves follow already. */
	followMoves?(moves: Moves): void;
	/** Shown after a save. */
	savedNotice: string;
	/** The kind of the broadcast by which other windows hear of a save, with what was written. */
	broadcast?: string;
	/** The tab in which it is edited. */
	tab?: string;
}

export class AssetFile<C extends object> {
	/** Where the file lies now. */
	path: string;
	/** Why it can't be edited. As long as there is a reason, nothing is ever written. */
	problem: string | null = null;
	/** It has been read. */
	isOpen = false;
	/** Told when one of these has changed. */
	readonly onChanged = new Observable<void>();

	/** The content that the disk has, as far as this window knows. */
	private _stored: C | null = null;
	/** What `look` has answered for it. */
	private _fileState: string | null = null;
	/** It names by old paths there what has moved since. */
	private _isBehind = false;
	/** What was collected when nothing was unsaved. */
	private _print = "";
	private _running: Promise<unknown> = Promise.resolve();
	private _waitingSave: Promise<boolean> | null = null;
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

	/** Reads the file. What is wrong with it then stands in `problem`. */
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

	/** Its window or tab goes. Whoever closes it has asked the user before. */
	close(): void {
		this._isClosed = true;
		this._stopWatching();
		this._takeWarningBack();
		for (const stop of this._stops.splice(0)) {
			stop();
		}
	}

	isUnsaved(): boolean {
		return this.isOpen && this.problem === null && this._options.format.print(this._options.collect()) !== this._print;
	}

	/** One at a time. A call while another save runs gives one more after it, which has the newest edits. */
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
		const fileState = await format.look(this.path);
		const content = await this._load();
		if (this._isClosed) {
			return;
		}
		await show(structuredClone(content));
		this._remember(fileState, content);
		this.problem = null;
	}

	/** The file may still name by old paths what has moved. */
	private async _load(): Promise<C> {
		const content = await this._options.format.read(this.path);
		const moves = await findMovedPathsHere();
		this._isBehind = this._rename(content, new Map(moves.map(([oldPath, { newRelativePath }]) => [oldPath, newRelativePath])));
		return content;
	}

	/** Returns whether the content names any of what has moved. */
	private _rename(content: C, moves: Moves): boolean {
		const { print } = this._options.format;
		const before = moves.size > 0 && print(content);
		followMoves([content], moves);
		return moves.size > 0 && print(content) !== before;
	}

	private _remember(fileState: string | null, stored: C, print = this._options.format.print(this._options.collect())) {
		this._fileState = fileState;
		this._stored = stored;
		this._print = print;
		lookForUnsavedWork();
	}

	private async _save(): Promise<boolean> {
		const { format, collect, complete, broadcast, savedNotice } = this._options;
		try {
			const collected = collect();
			const print = format.print(collected);
			const fileState = await format.look(this.path);
			if (!complete && !this._isBehind && print === this._print && fileState !== null && fileState === this._fileState) {
				// Whoever has made the file: without an edit it keeps every byte.
				toast.success(savedNotice);
				return true;
			}
			const content = (await complete?.(collected)) ?? collected;
			const isOthers = fileState !== null && fileState !== this._fileState && !(await this._isKnown());
			await format.write(this.path, content, isOthers);
			this._isBehind = false;
			this._remember(await format.look(this.path), structuredClone(content), print);
			this._takeWarningBack();
			toast.success(savedNotice, isOthers ? { description: "Others had changed the file. Their version is in the trash." } : undefined);
			if (broadcast) {
				broadcastAssetChange(broadcast, this.path, content);
			}
			return true;
		} catch (error) {
			toast.error(`"${this.name}" could not be saved`, {
				description: `${reasonOf(error)}. The file is as it was, and your edits are still here.`,
			});
			return false;
		}
	}

	/** It was only written anew, or names what has moved by new paths, as this window does already. */
	private async _isKnown(): Promise<boolean> {
		const { print } = this._options.format;
		const content = await this._load().catch(() => null);
		return content !== null && this._stored !== null && print(content) === print(this._stored);
	}

	private _warn(text: string, description: string): void {
		this._warning ??= crypto.randomUUID();
		toast.warning(text, { id: this._warning, description, duration: Number.POSITIVE_INFINITY, closeButton: true });
	}

	/** The next warning gets another id: a notice that takes that of one which is still leaving leaves with it, unread. */
	private _takeWarningBack(): void {
		if (this._warning !== null) {
			toast.dismiss(this._warning);
			this._warning = null;
		}
	}

	private _watch(): void {
		this._stopWatching();
		this._stopWatching = watchAsset(this.path, this._options.format.isFolder, () => void this._runExclusively(() => this._look()));
	}

	private async _look(): Promise<void> {
		const fileState = await this._options.format.look(this.path);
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
			this._warn(`Others have changed "${this.name}"`, "A save here still wins. Their version then goes to the trash.");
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

	/** What is edited says the same already: it holds what the file only names. */
	private _followRewriting({ path, before, after }: RewrittenAsset): void {
		const { format, collect } = this._options;
		const print = (record: PlainRecord | null) => record && format.print(record as C); // the content of this very file
		if (path === this.path && this._stored && print(before) === format.print(this._stored)) {
			this._stored = after as C;
			const present = this.problem === null && format.print(collect());
			this._print = present === print(after) ? present : this._print;
		}
	}

	private _follow(change: MovedAssets): void {
		const { format, collect, followMoves: followInEditor } = this._options;
		const moves = listMovedNames(change);
		const wasUnsaved = this.isUnsaved();
		this._isBehind = (this._stored !== null && this._rename(this._stored, moves)) || this._isBehind;
		if (this.problem === null) {
			followInEditor?.(moves);
			if (!wasUnsaved) {
				this._print = format.print(collect());
			}
		}
		const path = followPath(this.path, change);
		if (path !== this.path) {
			this._takeWarningBack();
			this.path = path;
			this._watch();
			this.onChanged.notify();
		}
	}
}
