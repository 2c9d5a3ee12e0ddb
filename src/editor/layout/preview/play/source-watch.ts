import { paths, watchers } from "desktop-shell/page";
import { wait } from "../../../../tools/tools.ts";

/** Programs save several files in a row. */
const burst = 30;

/** Watches the sources of a running game. However many change at once or meanwhile, it answers them one after the other. */
export class SourceWatch {
	private _changed: string | null = null;
	private _isAnswering = false;
	private readonly _watcher: { close(): void };

	constructor(
		folder: string,
		private readonly _answer: (path: string) => Promise<void>,
	) {
		// The index of all scripts is written by exports, and says nothing new to a game that runs.
		const ignore = [paths.join(folder, "scripts.ts")];
		this._watcher = watchers.watch(folder, { recursive: true, events: ["change"], ignore }, ({ path }) => void this._change(path));
	}

	close(): void {
		this._changed = null;
		this._watcher.close();
	}

	private async _change(path: string) {
		this._changed = path;
		if (this._isAnswering) {
			return;
		}
		this._isAnswering = true;
		try {
			await wait(burst);
			while (this._changed !== null) {
				const changed = this._changed;
				this._changed = null;
				await this._answer(changed);
			}
		} finally {
			this._isAnswering = false;
		}
	}
}
