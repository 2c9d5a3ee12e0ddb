import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { changeText, writeFile } from "./services/write-file.ts";

export const settingsName = "storage.json";

/**
 * A copy of the windows' local storage. The browser drops its own when its files are damaged, belong to another user or can't be
 * written. This would lose the project list and all settings, so the next window restores them from here. Where users sit at several
 * computers, it also brings their settings along.
 */
export class StorageBackup {
	private readonly file: string;
	/** What the windows have. */
	private readonly values: Map<string, string>;
	/** What they had before the changes that aren't written yet. */
	private changed = new Map<string, string | undefined>();
	private writing: Promise<void> | undefined;
	/** Windows that don't have it yet take the values from here. */
	readonly mark: string;

	constructor(
		settingsFolder: string,
		/** Other computers change it, too. */
		readonly isShared = false,
		/** Of values that stay in the browser's profile. */
		private readonly localKeys: readonly string[] = [],
	) {
		this.file = join(settingsFolder, settingsName);
		this.values = this.read(() => readFileSync(this.file, "utf8")) ?? new Map();
		this.mark = isShared ? randomUUID() : "";
	}

	get isEmpty(): boolean {
		return this.values.size === 0;
	}

	toJson(): string {
		return JSON.stringify(Object.fromEntries(this.values));
	}

	/** Null removes a value. */
	change(changes: Record<string, string | null>): void {
		for (const [key, value] of Object.entries(changes).filter(([key]) => !this.localKeys.includes(key))) {
			if (!this.changed.has(key)) {
				this.changed.set(key, this.values.get(key));
			}
			if (value === null) {
				this.values.delete(key);
			} else {
				this.values.set(key, String(value));
			}
		}
		this.writing ??= this.writeChanges().finally(() => {
			this.writing = undefined;
		});
	}

	/** Resolves when all changes are written, or have failed. */
	async flush(): Promise<void> {
		await this.writing;
	}

	private async writeChanges(): Promise<void> {
		while (this.changed.size > 0) {
			// A window that starts or is dragged changes many values at once.
			await setTimeout(100);
			const changed = this.changed;
			this.changed = new Map();
			try {
				await this.write(changed);
			} catch (error) {
				console.warn(`The backup of the settings can't be written: ${error instanceof Error ? error.message : error}`);
				const hasNewChanges = this.changed.size > 0;
				this.changed = new Map([...this.changed, ...changed]);
				if (!hasNewChanges) {
					return; // the next change tries again
				}
			}
		}
	}

	private async write(changed: ReadonlyMap<string, string | undefined>): Promise<void> {
		const change = (text: string) => {
			const stored = this.read(() => text);
			for (const [key, before] of stored ? changed : []) {
				const value = this.values.get(key);
				if (value === undefined) {
					stored!.delete(key);
				} else {
					stored!.set(key, mergeLists(before, value, stored!.get(key)));
				}
			}
			return JSON.stringify(Object.fromEntries(stored ?? this.values));
		};
		try {
			await changeText(this.file, change);
		} catch (error) {
			// There is no file yet, or one that only another user can read.
			if (!["ENOENT", "EACCES"].includes((error as NodeJS.ErrnoException).code ?? "")) {
				throw error;
			}
			await writeFile(this.file, this.toJson(), 0o600);
		}
	}

	/** Undefined if there is no copy yet, or a damaged one. The application still starts, because the browser has its own. */
	private read(getText: () => string): Map<string, string> | undefined {
		try {
			const stored: unknown = JSON.parse(getText());
			const entries = Object.entries(stored ?? {}).filter((entry): entry is [string, string] => typeof entry[1] === "string");
			return new Map(entries.filter(([key]) => !this.localKeys.includes(key)));
		} catch {
			return undefined;
		}
	}
}

function readList(text = "[]"): string[] | undefined {
	try {
		const list: unknown = JSON.parse(text);
		return Array.isArray(list) ? list.map((entry) => JSON.stringify(entry)) : undefined;
	} catch {
		return undefined;
	}
}

/** Another computer can have added to a list meanwhile, such as that of the projects. Of other values, the last one counts. */
function mergeLists(before: string | undefined, ours: string, theirs: string | undefined): string {
	const [old, own, other] = [before, ours, theirs].map(readList);
	if (theirs === before || !old || !own || !other) {
		return ours;
	}
	const kept = other.filter((entry) => own.includes(entry) || !old.includes(entry));
	return `[${[...kept, ...own.filter((entry) => !old.includes(entry) && !other.includes(entry))].join()}]`;
}
