import { currentWindow, files, type PageWindow, paths } from "desktop-shell/page";
import { ForgetWarnings, listenFrom, Scene } from "korvale";
import * as runtime from "korvale-editor-tools";
import { Component } from "react";
import { exportProject, isGameOfOpenScene, waitForRunningExport } from "../../../../project/export/export.ts";
import { getExportedName, getExportFolder } from "../../../../project/export/exported-scene.ts";
import { handleExportScripts } from "../../../../project/export/scripts.ts";
import { provideDependencies } from "../../../../project/install/check-dependencies.ts";
import { packOutdatedScenes } from "../../../../project/pack/outdated-scenes.ts";
import { reloadChangedImages } from "../../../../project/reload/changed-images.ts";
import { waitForRunningSave } from "../../../../project/save/save.ts";
import {
	type Activity,
	getActivity,
	giveToGame,
	isGameRunning,
	isPlaying,
	isRenderingVideo,
	setActivity,
} from "../../../../tools/activity.ts";
import { commitTypedText, isDomTextInputFocused } from "../../../../tools/dom.ts";
import { listen } from "../../../../tools/listen.ts";
import { forceCompileAllSceneMaterials } from "../../../../tools/material/compile.ts";
import { isNodeLocked } from "../../../../tools/node/metadata.ts";
import { onAssetSavedObservable, onProjectSavedObservable } from "../../../../tools/observables.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import { shareEditedEffects } from "../../../../tools/rendering/camera-effects.ts";
import { listShown } from "../../../../tools/scene/contents.ts";
import { enablePhysics, initializePhysics } from "../../../../tools/scene/physics.ts";
import { wait } from "../../../../tools/tools.ts";
import { toast } from "../../../../ui/toaster.tsx";
import { formatConsoleArgument } from "../../../console-text.ts";
import { finishSidewaysDrag } from "../../../fields/sideways-drag.ts";
import { giveKeyboardToScene } from "../../../keyboard-scope.ts";
import type { Editor } from "../../../main.tsx";
import { listUnsavedAssets } from "../../../unsaved-work.ts";
import { tellUnchosenCamera } from "../cameras.ts";
import { PlayControls } from "./controls.tsx";
import { GameCode } from "./game-code.ts";
import { Run } from "./run.ts";
import type { EarlyFile } from "./sandbox/replace.ts";
import { applyOverrides, restorePlayOverrides } from "./sandbox/sandbox.ts";
import { ScriptReload } from "./script-reload.ts";
import { followVisibleScene } from "./visible-scene.ts";

interface PlayProps {
	editor: Editor;
	enabled: boolean;
	/** Why it can't be played, or only after another try to install the project's packages. */
	disabledReason: string;
}

interface PlayState {
	playing: boolean;
	preparingPlay: boolean;
	loading: boolean;
	/** The game runs, but the canvas doesn't show it yet: its first frame takes seconds with software rendering. */
	unseen: boolean;
	/** From 0 to 1. */
	progress: number;
	/** What is done before the game can load, where that may take long. */
	work: string;
	currentFPS: number;
	activeMeshes: number;
	totalMeshes: number;
}

/**
 * Plays the scene as its players get it: exported, compiled, and loaded by the runtime package into a scene of its own, on the
 * viewport's engine. Stop and restart may come at any moment; a start that no longer counts ends by itself (run.ts).
 */
export class EditorPreviewPlayComponent extends Component<PlayProps, PlayState> {
	/** The one that the game's player sees; null when none is there. */
	scene: Scene | null = null;

	override state: PlayState = {
		playing: false,
		preparingPlay: false,
		loading: false,
		unseen: false,
		progress: 0,
		work: "",
		currentFPS: 0,
		activeMeshes: 0,
		totalMeshes: 0,
	};

	/** The one with which the game has begun. */
	private _firstScene: Scene | null = null;
	private _stopFollowing: (() => void) | null = null;
	/** Something was saved since the game's code and assets were exported. */
	private _isBehind = false;
	private readonly _stopListening = [onProjectSavedObservable, onAssetSavedObservable].map((saved) =>
		listen<void>(saved, () => {
			this._isBehind = true;
		}),
	);
	private _run: Run | null = null;
	private _watch: ScriptReload | null = null;
	/** For how long the game has had no scene. */
	private _emptySeconds = 0;
	private _badgeTimer: ReturnType<typeof setInterval> | undefined;
	private readonly _code = new GameCode(this.props.editor);
	private _stopEndingLoops: (() => void) | null = null;
	/** Gives the viewport back to the user's edits. */
	private _leaveViewport: (() => void) | null = null;

	/** For plug-ins. */
	get canPlayScene(): boolean {
		return isGameRunning();
	}

	override componentDidUpdate(_: PlayProps, before: PlayState) {
		// Toolbar, cover and overlays of the viewport show what the game does.
		if (before !== this.state) {
			this.props.editor.layout.preview.forceUpdate();
		}
	}

	override componentWillUnmount() {
		for (const stop of this._stopListening) {
			stop();
		}
		this.stop();
	}

	/** Exports, compiles and loads the game. Settles in any case: when it runs, when it has failed, and when it was stopped. */
	async play(): Promise<void> {
		const { editor, enabled, disabledReason } = this.props;
		if (isPlaying() || !enabled || (disabledReason && !(await provideDependencies(editor)))) {
			return;
		}
		if (!editor.state.projectPath || !editor.state.lastOpenedScenePath) {
			toast.warning("There is no scene to play. Open one in the assets browser.");
			return;
		}
		if (isRenderingVideo()) {
			toast.warning("The scene can't be played while a video of it is drawn. Wait until that is over, or cancel it.");
			return;
		}
		const run = this._beginRun();
		let sceneFile: EarlyFile;
		this._setActivity("preparing");
		this._leaveViewport = this._takeViewport();
		// What is saved while the game starts is newer than the code that was compiled for it.
		const watch = new ScriptReload(paths.join(this._projectFolder, "src"), (path) => this._restartWithChanges(path));
		this._watch = watch;
		try {
			this._isBehind = false;
			// A running save decides whose version of a material counts, before the export shows what others have made of it.
			await run.wait(Promise.all([tellUnsavedAssets(), waitForRunningSave()]));
			// The index of the scripts comes with the export.
			const exported = exportProject(editor, { debugMode: true, noProgress: true });
			// The game shows the textures of the edited scene.
			await run.wait(Promise.all([exported, watch.ready, reloadChangedImages(editor.layout.preview.scene!)]));
			const tellScene = (name: string) => !run.isOver && this.setState({ work: `Generating ${name}` });
			await run.wait(packOutdatedScenes(editor, this._projectFolder, editor.state.lastOpenedScenePath, tellScene));
			await run.wait(initializePhysics(editor));
			if (run.isOver) {
				return;
			}
			this.setState({ work: "" });
			sceneFile = this._readSceneFile();
			if (!(await this._code.compile())) {
				if (!run.isOver) {
					this.stop();
					editor.layout.selectTab("console");
				}
				return;
			}
		} catch (error) {
			this._fail(run, "Failed to load scene", error);
			return;
		}
		await this._load(run, sceneFile);
		watch.begin();
	}

	/** Ends the game and shows the edited scene again, with the work that was at hand. */
	stop(): void {
		if (!isPlaying()) {
			return;
		}
		const { graph } = this.props.editor.layout;
		this._watch?.close();
		this._watch = null;
		this._endGame();
		this._setActivity("editing");
		graph.setState({ isLoading: false });
		graph.setPlayScene(null);
		this._leaveViewport?.();
		this._leaveViewport = null;
	}

	/** Loads the game again as it was exported last, with the code and assets that were saved since. */
	async restart(sceneFile?: EarlyFile): Promise<void> {
		if (!isPlaying() || getActivity() === "preparing") {
			return;
		}
		const { graph, inspector } = this.props.editor.layout;
		this._endGame();
		// Before the game was there, the panel has shown the edited scene, and still does.
		if (isGameRunning()) {
			inspector.setEditedObject(null);
		}
		void graph.refresh();
		const run = this._beginRun();
		this._setActivity("loading");
		await wait(0);
		// The scene may also have another name since, and no game by that yet.
		const isUnchanged = await isGameOfOpenScene(this._projectFolder, this.props.editor.state.lastOpenedScenePath!);
		if (!isUnchanged || this._isBehind || this._code.hasFailed || (await this._code.isOutdated())) {
			this._isBehind = false;
			await run.wait(exportProject(this.props.editor, { debugMode: true, noProgress: true, exceptScene: isUnchanged }));
			await run.wait(this._code.compile());
		}
		await this._load(run, isUnchanged ? sceneFile : undefined);
	}

	async playOrStopApplication(): Promise<void> {
		if (!isPlaying()) {
			await this.play();
		} else {
			this.stop();
			// They stayed with the button, where the space bar would start the next game.
			this.props.editor.layout.preview.takeKeyboard();
		}
	}

	/** The command "Play Scene": starts a game, or the running one anew. */
	triggerPlayScene(): void {
		// Also by key, while the user types elsewhere.
		this.props.editor.layout.preview.takeKeyboard();
		void (isPlaying() ? this.restart() : this.play());
	}

	/** Draws what was loaded. What the game itself has opened since, it also draws itself. */
	drawGame(): void {
		try {
			this._firstScene?.render();
		} catch (error) {
			this._failToDraw(error);
		}
	}

	private _failToDraw(error: unknown): void {
		this._fail(this._run, "Error while playing the scene", error);
	}

	private get _projectFolder(): string {
		return paths.dirname(this.props.editor.state.projectPath!);
	}

	private get _exportFolder(): string {
		return `${getExportFolder(this._projectFolder)}/`;
	}

	private get _sceneFileName(): string {
		return `${getExportedName(this.props.editor.state.lastOpenedScenePath!)}.korvale`;
	}

	/** While the code is compiled, the page has nothing else to do. A save that is exported meanwhile comes first. */
	private _readSceneFile(): EarlyFile {
		const path = this._exportFolder + this._sceneFileName;
		const content = waitForRunningExport().then(() => files.read(path));
		content.catch(() => {}); // Told by the load that misses it.
		return { path, content };
	}

	private _setActivity(activity: Activity) {
		// What is dragged or typed belongs to what the inspector has shown until now, and so does its step of the history.
		finishSidewaysDrag();
		commitTypedText();
		setActivity(activity);
		const isRunning = activity === "running";
		const state = { playing: isPlaying(), preparingPlay: activity === "preparing", loading: activity === "loading" };
		this.setState({ ...state, unseen: isRunning, progress: isRunning ? 1 : 0, work: "" });
	}

	private _beginRun(): Run {
		this._run?.end();
		this._emptySeconds = 0;
		this._run = new Run();
		return this._run;
	}

	/** Clicks and keys are the game's, and it is heard from where its player looks. */
	private _takeViewport(): () => void {
		const { preview } = this.props.editor.layout;
		const { gizmo, scene } = preview;
		const release = preview.claimPointer();
		scene?.activeCamera?.detachControl();
		gizmo._gizmosLayer.pickingEnabled = false;
		return () => {
			release();
			gizmo._gizmosLayer.pickingEnabled = true;
			if (!scene || scene.isDisposed) {
				return;
			}
			// An agent may have chosen another one meanwhile.
			const { activeCamera } = scene;
			listenFrom(scene.getEngine(), activeCamera);
			if (activeCamera && !isNodeLocked(activeCamera)) {
				activeCamera.attachControl(true);
			}
		};
	}

	private async _load(run: Run, sceneFile?: EarlyFile) {
		if (run.isOver) {
			return;
		}
		this._setActivity("loading");
		try {
			ForgetWarnings();
			const control = { restart: () => void this.restart(), stop: () => this.stop(), fail: (error: unknown) => this._failToDraw(error) };
			const page = await run.wait(applyOverrides(this.props.editor, this._code.sources, control, sceneFile));
			if (!page || run.isOver) {
				return;
			}
			// One would take the editor with it, and whatever the user has not saved.
			this._stopEndingLoops = currentWindow.endLoops(() =>
				this._failToDraw(new Error(`${runtime.describeScriptAtWork(page) ?? "A script"} went on without an end.`)),
			);
			await this._loadScene(run, page);
		} catch (error) {
			this._fail(run, "Failed to load scene", error);
		}
	}

	private async _loadScene(run: Run, page: PageWindow) {
		const { editor } = this.props;
		const { preview, graph, inspector } = editor.layout;
		const bundle = await runtime.runInOwnTurn(() => this._code.load(run, page));
		if (run.isOver) {
			return;
		}
		const scene = new Scene(preview.engine!);
		this.scene = this._firstScene = scene;
		enablePhysics(scene);
		graph.setState({ isLoading: true });

		const onProgress = (progress: number) => {
			if (!run.isOver) {
				this.setState({ progress });
			}
		};
		const options = { quality: "high", onProgress, controls: "shared" } as const;
		await run.wait(bundle.loadScene(this._exportFolder, this._sceneFileName, scene, bundle.scriptsMap, options));
		if (run.isOver) {
			return;
		}
		await run.wait(forceCompileAllSceneMaterials(scene));
		if (run.isOver) {
			return;
		}
		this._setActivity("running");
		graph.setState({ isLoading: false });
		this._show(scene);
		this._stopFollowing = followVisibleScene(scene, (next) => this._show(next));
		// The terminal and the assistant keep the keyboard. What was shown in the inspector is gone.
		if (inspector.isTypedIn || !isDomTextInputFocused()) {
			preview.takeKeyboard();
			// Begun by key among the files, the game's Backspace would remove a selected one.
			giveKeyboardToScene();
		}
		this._badgeTimer = setInterval(() => this.scene && this._measure(this.scene), 1000);
		tellUnchosenCamera(preview.scene!); // only an open one is played
		if (!scene.activeCamera) {
			const warning = "The scene has no camera, so the game shows nothing. Add one to the scene.";
			editor.layout.console.warn(warning);
			toast.warning(warning);
		}
	}

	/** Tree, inspector, badges and agents' tools are about this scene from now on. */
	private _show(scene: Scene) {
		const { graph, inspector } = this.props.editor.layout;
		this.scene = scene;
		giveToGame(scene);
		// Plug-ins ask the editor's copy of the runtime package for what the game shows.
		runtime.shareEffectsOf(scene);
		graph.setPlayScene(scene);
		inspector.setEditedObject(scene);
		runtime.onFirstPicture(scene, () => this.setState({ unseen: false }));
	}

	private _measure(scene: Scene) {
		const engine = scene.getEngine();
		// Some games quit by ending all their scenes. Between two levels there may be none for a moment, too.
		this._emptySeconds = engine.scenes.length === 0 ? this._emptySeconds + 1 : 0;
		if (this._emptySeconds > 1) {
			this.stop();
			return;
		}
		this.setState({
			currentFPS: Math.floor(engine.getFps()),
			activeMeshes: scene.getActiveMeshes().length,
			totalMeshes: listShown(scene, "meshes").length,
		});
	}

	/** Nothing of the game is left after this, and nothing that it still waits for counts. */
	private _endGame() {
		this._run?.end();
		this._run = null;
		clearInterval(this._badgeTimer);
		this._stopEndingLoops?.();
		this._stopEndingLoops = null;
		this._stopFollowing?.();
		this._stopFollowing = null;
		this.scene = this._firstScene = null;
		restorePlayOverrides();
		shareEditedEffects();
	}

	private _fail(run: Run | null, title: string, error: unknown) {
		if (!run || run.isOver) {
			return;
		}
		this.stop();
		const { layout } = this.props.editor;
		console.error(formatConsoleArgument(error)); // the browser keeps what is logged, and with an error its whole page
		layout.selectTab("console");
		const source = this._code.sources.findStart(error);
		layout.console.error(`${title}: ${reasonOf(error)}${source ? ` (${source})` : ""}`);
		toast.error(`${title}. Check the console for more information.`);
	}

	/** After a mistake in the sources the game goes on as it is. */
	private async _restartWithChanges(path: string) {
		const run = this._run;
		if (!run) {
			return;
		}
		this.props.editor.layout.console.log(`Detected change in ${path}, restarting play...`);
		const sceneFile = this._readSceneFile();
		// The list of scripts still has those that were renamed or deleted, and none of them could be compiled.
		await handleExportScripts(this.props.editor, true);
		if ((await this._code.compile()) && this._watch) {
			await this.restart(sceneFile);
		}
	}

	override render() {
		return (
			<PlayControls
				{...this.props}
				{...this.state}
				onToggle={() => void this.playOrStopApplication()}
				onRestart={() => void this.restart()}
			/>
		);
	}
}

/** The scene is played as the user sees it, but a cinematic or navigation mesh as its file has it. */
async function tellUnsavedAssets() {
	const names = (await listUnsavedAssets()).map((name) => `"${name}"`).join(", ");
	if (names) {
		toast.warning("The game doesn't have all changes", { description: `It has ${names} as last saved. Save and play again.` });
	}
}
