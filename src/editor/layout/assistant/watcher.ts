import { digests, files, paths, watchers } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { getReloadableAssetType, reloadAsset } from "../../../assets/reload.ts";
import { isKnownMaterial } from "../../../project/material-files.ts";
import { followNamed } from "../../../project/moves/follow-others.ts";
import { recordMovesOutside } from "../../../project/moves/moves-outside.ts";
import { listFollowedModels } from "../../../project/reload/followed-model.ts";
import { waitForRunningSave } from "../../../project/save/save.ts";
import { waitForVideo } from "../../../tools/activity.ts";
import { type MovedAssets, onAssetChangedElsewhere, onAssetsMovedObservable } from "../../../tools/asset-broadcasts.ts";
import { listen } from "../../../tools/listen.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { onEditedObservable } from "../../../tools/undoredo.ts";
import type { Editor } from "../../main.tsx";

/** Caches, generated files, and files that the editor itself writes with each save. */
const ignoredAssets = ["**/.*", "**/node_modules", "**/*.scene/*", "**/*.navmesh/*", "**/editor-generated_*"];

/** Milliseconds of quiet before panel and scene follow. */
const refreshDelay = 300;
const reloadDelay = 150;

/**
 * Updates assets panel and scene as soon as an agent changes assets of the project. Files with unchanged content are ignored:
 * reading them again would discard unsaved edits in the scene.
 */
export class AssistantAssetsWatcher {
	private _watcher: ReturnType<typeof watchers.watch> | null = null;
	private readonly _stops: (() => void)[] = [];
	private _refresh: ReturnType<typeof setTimeout> | undefined;
	private _look: ReturnType<typeof setTimeout> | undefined;
	private readonly _reloads = new Map<string, ReturnType<typeof setTimeout>>();
	/** One file after the other: a pull may change hundreds. */
	private _running = Promise.resolve();
	/** Digests of the contents that the scene shows, as far as they are known; null for models whose file is missing. */
	private readonly _digests = new Map<string, string | null>();

	constructor(
		private readonly _editor: Editor,
		private readonly _folder: string,
	) {}

	start(): void {
		this._watcher = watchers.watch(
			this._folder,
			{ recursive: true, settle: 250, ignore: ignoredAssets },
			({ kind, path }) => this._follow(kind, path.replaceAll("\\", "/")),
			(error) => this._editor.layout.console.error(`AI assistant: failed to watch the assets: ${reasonOf(error)}`),
		);
		// This window updates these in another way.
		this._stops.push(
			onAssetChangedElsewhere((_kind, _data, path) => void this._readDigest(path)),
			listen(onAssetsMovedObservable, (news) => this._followMoves(news)),
			// Another model may have come.
			listen(onEditedObservable, () => {
				this._look ??= setTimeout(() => void this._readModels(), refreshDelay);
			}),
		);
		void this._readModels();
	}

	stop(): void {
		for (const stop of this._stops.splice(0)) {
			stop();
		}
		this._watcher?.close();
		this._watcher = null;
		for (const timer of [this._refresh, this._look, ...this._reloads.values()]) {
			clearTimeout(timer);
		}
		this._reloads.clear();
	}

	private async _readDigest(path: string) {
		this._digests.set(path, await digests.ofFile(path).catch(() => null)); // it may be gone again
	}

	private async _readModels() {
		this._look = undefined;
		const { scene } = this._editor.layout.preview;
		const project = paths.dirname(this._folder);
		for (const name of scene ? listFollowedModels(scene) : []) {
			const path = paths.join(project, name);
			if (!this._digests.has(path)) {
				await this._readDigest(path);
			}
		}
	}

	private _followMoves({ moves }: MovedAssets) {
		for (const [path, digest] of [...this._digests]) {
			const move = moves.find(({ from }) => path === from || path.startsWith(`${from}/`));
			if (move) {
				this._digests.set(move.to + path.slice(move.from.length), digest);
			}
		}
	}

	private _follow(kind: string, path: string) {
		clearTimeout(this._refresh);
		this._refresh = setTimeout(() => void this._lookAgain(), refreshDelay);
		if ((kind === "add" || kind === "change") && getReloadableAssetType(path)) {
			clearTimeout(this._reloads.get(path));
			this._reloads.set(
				path,
				setTimeout(() => {
					this._reloads.delete(path);
					this._running = this._running
						.then(() => this._reload(path, kind === "add"))
						.catch((error) => this._editor.layout.console.error(`AI assistant: failed to reload ${path}: ${reasonOf(error)}`));
				}, reloadDelay),
			);
		}
	}

	/** Files that went and came elsewhere were moved, as agents do in a terminal. */
	private async _lookAgain() {
		void this._editor.layout.assets.refresh();
		await waitForRunningSave();
		const { scene } = this._editor.layout.preview;
		const project = paths.dirname(this._folder);
		const moves = await recordMovesOutside(project);
		scene && followNamed(scene, project, moves);
	}

	private async _reload(path: string, isNew: boolean) {
		await waitForVideo();
		// Saves read the scene, and may have written this very file.
		await waitForRunningSave();
		const digest = await digests.ofFile(path).catch(() => null); // it may be gone again
		if (digest === null || (await this._isShown(path, digest, isNew))) {
			return;
		}
		this._digests.set(path, digest);
		const { path: name, reloaded } = await reloadAsset(this._editor, path);
		if (reloaded > 0) {
			this._editor.layout.console.log(`AI assistant: reloaded ${reloaded} element${reloaded > 1 ? "s" : ""} of the scene from ${name}`);
		}
	}

	/** Saves write materials, too, so the scene itself tells what was in their files. */
	private async _isShown(path: string, digest: string, isNew: boolean): Promise<boolean> {
		const { scene } = this._editor.layout.preview;
		const type = getReloadableAssetType(path);
		if (type === "material" && scene) {
			return isKnownMaterial(scene, await files.readJson<PlainRecord>(path));
		}
		// An agent that creates a model often places it before the watcher reports the file. Then the scene has just read it.
		return digest === this._digests.get(path) || (type === "mesh" && isNew && !this._digests.has(path));
	}
}
