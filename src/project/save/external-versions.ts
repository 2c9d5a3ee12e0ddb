import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { toFileText } from "../../kinds/files/records.ts";
import type { CopiesInFile } from "../../kinds/files/scene-file-kind.ts";

/** A file that somebody else has changed, for an object that nobody has edited here. */
interface LeftFile {
	/** Writes this window's version over it after all. */
	write(): Promise<unknown>;
	edit?: CopyEdit | undefined;
}

/** An object's file holds copies of assets, and these were edited here. */
interface CopyEdit {
	/** Of what this window would write. */
	digest: number;
	join: NonNullable<CopiesInFile["join"]>;
}

/**
 * Decides which versions of others a save leaves on the disk. Records describe the layout of data in other files, so both
 * must come from the same hand.
 */
export class ExternalVersions {
	private readonly _left = new Map<string, LeftFile>();
	/** By data file: the records that describe it. */
	private readonly _users = new Map<string, Set<string>>();
	private readonly _dataNames = new WeakMap<Promise<void>, string>();
	/** What the records of this window say where somebody else has changed them. */
	private readonly _texts = new Map<string, () => string>();
	/** Data that others have removed and nobody has edited here. Some record needs them all the same. */
	private readonly _restored = new Set<string>();
	private readonly _joined = new Map<string, { digest: number; text: string }>();
	private _record: string | null = null;

	constructor(
		private readonly _scenePath: string,
		/** Others' versions on the disk; null where they removed a file. */
		private readonly _theirs: ReadonlyMap<string, number | null>,
	) {}

	/** Whatever data are named while `getText` runs belong to this record. */
	collectNeeds<T>(record: string, getText: () => T): T {
		this._record = record;
		try {
			return getText();
		} finally {
			this._record = null;
		}
	}

	nameData(name: string, write: Promise<void>): Promise<void> {
		this._dataNames.set(write, name);
		this.need(write);
		return write;
	}

	need(write: Promise<void>): void {
		const name = this._dataNames.get(write);
		if (name && this._record) {
			this._users.set(name, (this._users.get(name) ?? new Set()).add(this._record));
		}
	}

	setText(record: string, getText: () => string): void {
		this._texts.set(record, getText);
	}

	leave(name: string, write: () => Promise<unknown>, edit?: CopyEdit): void {
		this._left.set(name, { write, edit });
	}

	/** Others' versions with what was edited here, as they will stay. */
	getJoined(): ReadonlyMap<string, { digest: number; text: string }> {
		return new Map([...this._joined].filter(([name]) => this._left.has(name)));
	}

	async joinEdits(read: (name: string) => Promise<PlainRecord | null>): Promise<void> {
		for (const [name, { edit }] of this._left) {
			const others = edit && (await read(name));
			const joined = others && edit.join(others);
			if (joined) {
				this._joined.set(name, { digest: edit.digest, text: toFileText(joined) });
			} else if (edit) {
				await this._take(name);
			}
		}
	}

	getLeft(): string[] {
		return [...this._left.keys()];
	}

	/** Takes back decisions until records and data fit together. */
	async settle(isWritten: (name: string) => boolean): Promise<void> {
		for (let count = -1; count !== this._left.size; ) {
			count = this._left.size;
			for (const [data, records] of this._left.size > 0 ? this._users : []) {
				if (this._left.has(data)) {
					if (await this._mustWriteData(data, [...records], isWritten)) {
						if (this._theirs.get(data) === null) {
							this._restored.add(data);
						}
						await this._take(data);
					}
				} else if (isWritten(data)) {
					await this._takeRecords(data, [...records]);
				}
			}
		}
	}

	private async _mustWriteData(data: string, records: string[], isWritten: (name: string) => boolean): Promise<boolean> {
		if (this._theirs.get(data) === null) {
			// A record that others have written has data of its own.
			return records.some((record) => !this._left.has(record));
		}
		const written = records.filter(isWritten);
		if (written.length === records.length) {
			return true;
		}
		for (const record of written) {
			if (!(await this._describesSame(record, data))) {
				return true;
			}
		}
		return false;
	}

	private async _takeRecords(data: string, records: string[]): Promise<void> {
		// An object that others have removed doesn't come back with data that only a copy of it needs.
		const isGone = (record: string) => this._restored.has(data) && this._theirs.get(record) === null;
		for (const record of records.filter((record) => this._left.has(record) && !isGone(record))) {
			const isMerged = records.length > 1 && this._theirs.get(record) !== null && (await this._describesSame(record, data));
			if (!isMerged) {
				await this._take(record);
			}
		}
	}

	private async _take(name: string): Promise<void> {
		const left = this._left.get(name);
		this._left.delete(name);
		await left?.write();
	}

	/** Whether the record on the disk and this window's speak of the same layout. */
	private async _describesSame(record: string, data: string): Promise<boolean> {
		const own = this._texts.get(record);
		if (!own) {
			return true; // nobody else has changed it
		}
		const text = await files.readText(paths.join(this._scenePath, record)).catch(() => "");
		return getLayout(text, data) === getLayout(own(), data);
	}
}

/** What a record says of the offsets of values in a data file. */
function getLayout(text: string, data: string): string {
	const layouts: unknown[] = [];
	const name = paths.basename(data);
	try {
		JSON.parse(text, (_, value: PlainRecord | null) => {
			if (typeof value?.delayLoadingFile === "string" && paths.basename(value.delayLoadingFile) === name) {
				layouts.push(
					value._binaryInfo,
					Object.entries(value).filter(([key]) => /(Offset|Count)$/.test(key)),
				);
			}
			return value;
		});
	} catch {
		return text;
	}
	return JSON.stringify(layouts);
}
