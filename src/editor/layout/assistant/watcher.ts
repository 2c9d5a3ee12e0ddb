import { digests, files, paths, watchers } from "desktop-shell/page";
import { getAssetKind } from "../../../assets/kind.ts";
import { reloadAsset } from "../../../assets/reload.ts";
import { isShownMaterial } from "../../../project/material-files.ts";
import { isSavingProject } from "../../../project/save/save.ts";
import { onOtherWindowsNews } from "../../../tools/asset-news.ts";
import { clearTimeout, setTimeout } from "../../../tools/load-time-timers.ts";
import { reasonOf } from "../../../tools/reason.ts";
import type { Editor } from "../../main.tsx";

/** Caches, what the editor generates, and what it writes into its own folders with each save. */
const ignored = ["**/.*", "**/node_modules", "**/*.scene/**", "**/*.navmesh/**", "**/editor-generated_*"];

/** How long files count as those that another window has just told of. */
const newsLast = 2000;

/** Shows at once what an agent writes into the project's assets. */
export class AssistantAssetsWatcher {
	private _watcher: ReturnType<typeof watchers.watch> | null = null;
	private _stopListening = () => {};
	private _refresh: ReturnType<typeof setTimeout> | undefined;
	private readonly _reloads = new Map<string, ReturnType<typeof setTimeout>>();
	/** Of the contents last seen. */
	private readonly _digests = new Map<string, string>();
	private readonly _news = new Map<string, number>();

	constructor(
		private readonly _editor: Editor,
		private readonly _folder: string,
	) {}

	async start(): Promise<void> {
		if (this._watcher || !(await files.exists(this._folder))) {
			return;
		}
		const watch = watchers.watch(
			this._folder,
			{ recursive: true, settle: 250, ignore: ignored },
			({ kind, path }) => this._follow(kind, path.replaceAll("\\", "/")),
			(error) => this._editor.layout.console.error(`AI assistant: failed to watch the assets: ${reasonOf(error)}`),
		);
		this._watcher = watch;
		this._stopListening = onOtherWindowsNews((kind) => void this._news.set(kind, Date.now()));
		await watch.ready;
		void this._readDigests();
	}

	stop(): void {
		this._stopListening();
		this._watcher?.close();
		this._watcher = null;
		clearTimeout(this._refresh);
		for (const timer of this._reloads.values()) {
			clearTimeout(timer);
		}
		this._reloads.clear();
	}

	/** What a touched file held before: then there is nothing to reload. */
	private async _readDigests() {
		for (const name of (await files.listTree(this._folder).catch(() => new Map<string, unknown>())).keys()) {
			const path = paths.join(this._folder, name);
			if (!this._watcher) {
				return;
			}
			if (this._isReloadable(path) && !this._digests.has(path)) {
				const digest = await digests.ofFile(path).catch(() => null);
				if (digest && !this._digests.has(path)) {
					this._digests.set(path, digest);
				}
			}
		}
	}

	private _isReloadable(path: string): boolean {
		return Boolean(getAssetKind(path)?.reload);
	}

	private _follow(kind: string, path: string) {
		clearTimeout(this._refresh);
		this._refresh = setTimeout(() => void this._editor.layout.assets.refresh(), 300);
		if ((kind === "add" || kind === "change") && this._isReloadable(path)) {
			clearTimeout(this._reloads.get(path));
			this._reloads.set(
				path,
				setTimeout(() => {
					this._reloads.delete(path);
					this._reload(path).catch((error) =>
						this._editor.layout.console.error(`AI assistant: failed to reload ${path}: ${reasonOf(error)}`),
					);
				}, 150),
			);
		}
	}

	private async _reload(path: string) {
		const digest = await digests.ofFile(path).catch(() => null); // it may be gone again
		if (digest === null || digest === this._digests.get(path)) {
			return;
		}
		this._digests.set(path, digest);
		if (await this._isOwn(path)) {
			return;
		}
		const { path: name, reloaded } = await reloadAsset(this._editor, path);
		if (reloaded > 0) {
			this._editor.layout.console.log(`AI assistant: reloaded ${reloaded} element${reloaded > 1 ? "s" : ""} of the scene from ${name}`);
		}
	}

	/** What this or another window has written. Reloading it would take unsaved edits along. */
	private async _isOwn(path: string): Promise<boolean> {
		const type = getAssetKind(path)?.reload?.type;
		const isNews = type !== undefined && Date.now() - (this._news.get(type) ?? 0) < newsLast;
		const { scene } = this._editor.layout.preview;
		return (
			isNews || isSavingProject() || (type === "material" && scene !== undefined && isShownMaterial(scene, await files.readText(path)))
		);
	}
}
