import { paths, system } from "desktop-shell/page";
import { provideKorvalePackages } from "../../project/install/korvale-packages.ts";
import { describeFailure, install, readPackageManager, startPackageManager } from "../../project/install/package-managers.ts";
import { askForTrust } from "../../project/load/trust.ts";
import type { NodePtyInstance } from "../../tools/node-pty.ts";
import { reasonOf } from "../../tools/reason.ts";
import { ServerOutput } from "../../tools/server-output.ts";
import { askMainProcess } from "../../tools/window-messages.ts";

/** What is shown of a running project. */
export interface RunProgress {
	setMessage(message: string): void;
	setProcess(process: NodePtyInstance): void;
	/** `failure`: why it has failed. */
	end(failure?: string): void;
}

/** "preparing" can't be cancelled: package managers that are interrupted leave incomplete packages. */
export type RunState = "resting" | "preparing" | "starting" | "running";

/** Installs a project's packages, starts its development server and opens its URL in the browser. */
export class ProjectRun {
	state: RunState = "resting";
	private _server: NodePtyInstance | null = null;
	private _progress: RunProgress | null = null;
	private _isGone = false;

	constructor(
		private readonly _projectFile: string,
		private readonly _onChanged: () => void,
		private readonly _showProgress: () => RunProgress,
	) {}

	async start(): Promise<void> {
		const folder = paths.dirname(this._projectFile);
		this._setState("preparing");
		try {
			// The project's card may be removed while the question is shown.
			if (!(await askForTrust(folder)) || this._isGone) {
				this._setState("resting");
				return;
			}
			this._progress = this._showProgress();
			const packageManager = await readPackageManager(this._projectFile);
			await askMainProcess("main:prepare-project", this._projectFile);
			await provideKorvalePackages(folder, packageManager);
			await this._install(packageManager, folder);
			if (!this._isGone) {
				await this._serve(packageManager, folder);
			}
		} catch (error) {
			this._finish(reasonOf(error));
		}
	}

	/** Stops the server. */
	stop(): void {
		const server = this._server;
		this._finish();
		server?.kill();
	}

	/** Called when the card is removed. An installation still runs to its end. */
	dispose(): void {
		this._isGone = true;
		this.stop();
	}

	private async _install(packageManager: string, folder: string) {
		const { code, output } = await install(folder, async (flags) => {
			const installation = await startPackageManager(packageManager, "install", folder, flags);
			this._progress?.setProcess(installation);
			this._progress?.setMessage("Installing dependencies...");
			return installation;
		});
		if (code !== 0) {
			throw new Error(`The packages could not be installed.\n${describeFailure(output)}`);
		}
	}

	private async _serve(packageManager: string, folder: string) {
		const server = await startPackageManager(packageManager, "serve", folder);
		const output = new ServerOutput();
		server.onGetDataObservable.add((text) => {
			output.read(text);
			if (output.url && this._server === server && this.state === "starting") {
				this._progress?.end();
				this._progress = null;
				this._setState("running");
				output.hasWindow || system.openUrl(output.url);
			}
		});
		server.onExitObservable.addOnce((code) => {
			if (this._server === server) {
				// With code 0, its user has closed the game's window.
				this._finish(code === 0 && output.hasWindow ? "" : `The development server ended.\n${output.lastLines}`);
			}
		});
		if (this._isGone) {
			server.kill();
			return;
		}
		this._server = server;
		this._progress?.setProcess(server);
		this._progress?.setMessage("Running project...");
		this._setState("starting");
	}

	private _finish(failure?: string) {
		this._server = null;
		const progress = this._progress ?? (failure ? this._showProgress() : null);
		this._progress = null;
		progress?.end(failure);
		this._setState("resting");
	}

	private _setState(state: RunState) {
		this.state = state;
		this._onChanged();
	}
}
