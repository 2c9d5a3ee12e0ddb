import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { writeFile } from "./services/write-file.ts";

/**
 * A copy of the windows' local storage. The browser drops its own when its files are damaged, belong to another user or can't be
 * written. This would lose the project list and all settings, so the next window restores them from here.
 */
export class StorageBackup {
	private readonly file: string;
	private readonly values: Map<string, string>;
	private writing: Promise<void> | undefined;
	private hasChanged = false;

	constructor(profileFolder: string) {
		this.file = join(profileFolder, "storage.json");
		this.values = new Map(readEntries(this.file));
	}

	get isEmpty(): boolean {
		return this.values.size === 0;
	}

	toJson(): string {
		return JSON.stringify(Object.fromEntries(this.values));
	}

	/** Null removes a value. */
	change(changes: Record<string, string | null>): void {
		for (const [key, value] of Object.entries(changes)) {
			if (value === null) {
				this.values.delete(key);
			} else {
				this.values.set(key, String(value));
			}
		}
		this.hasChanged = true;
		this.writing ??= this.writeChanges().finally(() => {
			this.writing = undefined;
		});
	}

	/** Resolves when all changes are written, or have failed. */
	async flush(): Promise<void> {
		await this.writing;
	}

	private async writeChanges(): Promise<void> {
		while (this.hasChanged) {
			// A window that starts or is dragged changes many values at once.
			await setTimeout(100);
			this.hasChanged = false;
			try {
				await writeFile(this.file, this.toJson(), 0o600);
			} catch (error) {
				// The old copy stays, and the next change tries again.
				console.warn(`The backup of the settings can't be written: ${error instanceof Error ? error.message : error}`);
			}
		}
	}
}

function readEntries(file: string): [string, string][] {
	try {
		const stored: unknown = JSON.parse(readFileSync(file, "utf8"));
		return Object.entries(stored ?? {}).filter((entry): entry is [string, string] => typeof entry[1] === "string");
	} catch {
		// There is no copy yet, or it is damaged. The application still starts, because the browser has its own.
		return [];
	}
}
