import { files, modules, type PageWindow, paths } from "desktop-shell/page";
import type * as runtime from "korvale-editor-tools";
import { ensureTemporaryDirectoryExists } from "../../../../tools/project.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import { compileScript } from "../../../../tools/scripts/compile-script.ts";
import { GameSources } from "../../../../tools/scripts/game-sources.ts";
import { createOwnPromise } from "../../../../tools/scripts/own-promise.ts";
import { toast } from "../../../../ui/toaster.tsx";
import type { EditorWindow } from "../../../editor-window.ts";
import type { Run } from "./run.ts";

/** What the compiled game exports: its scripts, and its own copy of the runtime package. */
type PlayBundle = typeof runtime & { scriptsMap: runtime.ScriptsMap };

/** The scripts of the open project, compiled into one file. */
export class GameCode {
	private _compilation: Promise<unknown> = Promise.resolve();
	/** The last compilation has failed, perhaps for want of a package that is there by now. */
	hasFailed = false;
	/** The files of which it was made, without installed packages. */
	private _sources: string[] = [];

	constructor(private readonly _editor: EditorWindow) {}

	get sources(): GameSources {
		return new GameSources(this._projectFolder, this._path);
	}

	private get _projectFolder(): string {
		return paths.dirname(this._editor.state.projectPath!); // only projects have games
	}

	private get _path(): string {
		return paths.join(this._projectFolder, ".kvleditor/play/script.cjs");
	}

	/** Only the folder "src" is watched, but scripts may import from others, too. */
	async isOutdated(): Promise<boolean> {
		const [compiled, ...sources] = await Promise.all([this._path, ...this._sources].map((path) => files.stat(path)));
		return sources.some((source) => source && compiled && source.modified > compiled.modified);
	}

	/** One after the other, since all write the same file. Answers whether there is a new one; the console says why not. */
	compile(): Promise<boolean> {
		const compilation = this._compilation.then(() => this._compile());
		this._compilation = compilation;
		return compilation;
	}

	private async _compile(): Promise<boolean> {
		const { console } = this._editor.layout;
		const line = await console.progress("Compiling scripts...");
		try {
			const folder = await ensureTemporaryDirectoryExists(this._editor.state.projectPath!);
			await files.createFolder(paths.join(folder, "play"));
			const sources: string[] = [];
			await compileScript({
				entryPoints: [paths.join(this._projectFolder, "src/scripts.ts")],
				outfile: this._path,
				ownPromise: true,
				hasPage: true,
				onTransformSource: (source) => {
					sources.push(source);
					line.setState({ message: `Compiling source: ${paths.basename(source)}` });
				},
			});
			this._sources = sources.filter((source) => !source.includes("/node_modules/"));
			line.setState({ done: true, message: "Scripts compiled" });
			this.hasFailed = false;
			return true;
		} catch (error) {
			console.error(`Failed to compile play scripts:\n${reasonOf(error)}`);
			line.setState({ error: true, message: "Failed to compile scripts" });
			this.hasFailed = true;
			toast.error("Failed to compile scripts. Check the console for more information.");
			return false;
		}
	}

	/**
	 * Read anew each time: its modules begin as they do in a game that starts. Whatever it waits for when that run ends, it doesn't go
	 * on afterwards: a level that was just loading would be shown in place of the edited scene.
	 */
	load(run: Run, page: PageWindow): PlayBundle {
		return modules.requireAnew(this._path, { Promise: createOwnPromise(() => run.isOver, page.Promise) }, page) as PlayBundle; // the index of the scripts passes them on
	}
}
