import { paths, watchers } from "desktop-shell/page";
import { consolePanel } from "../../../../tools/console-lines.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import { wait } from "../../../../tools/tools.ts";

/** Programs save several files in a row. */
const burst = 30;

/** Reloads a running game when its scripts change. Changes that come during a reload cause one more. */
export class ScriptReload {
	private _changed: string | null = null;
	/** A reload is running, or the game has not begun yet: changes wait. */
	private _isBusy = true;
	private readonly _watcher: { ready: Promise<unknown>; close(): void };

	constructor(
		folder: string,
		private readonly _reload: (path: string) => Promise<void>,
	) {
		// The index of all scripts is written by exports, and says nothing new to a game that runs.
		const ignore = [paths.join(folder, "scripts.ts")];
		this._watcher = watchers.watch(
			folder,
			{ recursive: true, events: ["change"], ignore },
			({ path }) => void this._change(path),
			(error) => consolePanel.error(`The game doesn't follow changes of scripts: ${reasonOf(error)}`),
		);
	}

	/** Resolves once no change is missed any more. */
	get ready(): Promise<unknown> {
		return this._watcher.ready;
	}

	/** From now on changes reload the game, and so does one that has come since the watcher was created. */
	begin(): void {
		this._isBusy = false;
		if (this._changed !== null) {
			void this._change(this._changed);
		}
	}

	close(): void {
		this._changed = null;
		this._watcher.close();
	}

	private async _change(path: string) {
		this._changed = path;
		if (this._isBusy) {
			return;
		}
		this._isBusy = true;
		try {
			await wait(burst);
			while (this._changed !== null) {
				const changed = this._changed;
				this._changed = null;
				await this._reload(changed);
			}
		} finally {
			this._isBusy = false;
		}
	}
}
