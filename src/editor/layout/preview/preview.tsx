import {
	type AssetContainer,
	type Camera,
	CubicEase,
	EasingFunction,
	type Engine,
	type EngineView,
	type Scene,
	type SelectionOutlineLayer,
} from "korvale";
import { Component, type ReactNode } from "react";
import type { OnMissing } from "../../../loader/import.ts";
import { checkProjectCachedCompressedTextures } from "../../../project/compressed-textures.ts";
import { isGameRunning, isPlaying, isRenderingVideo } from "../../../tools/activity.ts";
import { Tween } from "../../../tools/animation/tween.ts";
import type { LightCluster } from "../../../tools/light/cluster.ts";
import { listen } from "../../../tools/listen.ts";
import { onSceneClosingObservable, onTextureAddedObservable } from "../../../tools/observables.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { listShown } from "../../../tools/scene/contents.ts";
import { defaultGizmoSnapPreferences, type GizmoSnapPreferences, roundGizmoSnapSteps } from "../../../tools/scene/gizmo.ts";
import { initializePhysics } from "../../../tools/scene/physics.ts";
import { waitUntil } from "../../../tools/tools.ts";
import { cn } from "../../../ui/class-names.ts";
import { showAlert } from "../../../ui/dialog.tsx";
import { focusAfterLayer } from "../../../ui/focus-after-layer.ts";
import { hasGpu } from "../../../ui/gpu.ts";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import type { GraphObject } from "../../graph-object.ts";
import type { Editor } from "../../main.tsx";
import type { EditorCamera } from "../../nodes/camera.ts";
import { EditorGraphContextMenu } from "../graph/context-menu.tsx";
import { focusObject, switchToCamera } from "./cameras.ts";
import { handleDrop } from "./drops/drops.ts";
import { createEditScene, type EditScene } from "./edit-scene.ts";
import { applyFixedDimensions, type FixedDimensions } from "./fixed-dimensions.ts";
import type { EditorPreviewGizmo, GizmoType } from "./gizmo/gizmo.ts";
import { importSceneFile } from "./import-scene-file.tsx";
import { EditorPreviewAxisHelper } from "./overlays/axis.tsx";
import { EditorPreviewCamera } from "./overlays/camera-preview.tsx";
import { EditorPreviewIcons } from "./overlays/icons.tsx";
import { PlayCover } from "./play/cover.tsx";
import { EditorPreviewPlayComponent } from "./play/play.tsx";
import { ViewportPointer } from "./pointer.ts";
import { startEngine } from "./start-engine.ts";
import { Stats, type StatsValues } from "./stats.ts";
import { EditorPreviewToolbar } from "./toolbar/toolbar.tsx";

export interface EditorPreviewState {
	activeGizmo: GizmoType;
	pickingEnabled: boolean;
	/** A message in a strip over the viewport; empty for none. */
	informationMessage: ReactNode;
	fixedDimensions: FixedDimensions;
	showStatsValues: boolean;
	statsValues?: StatsValues;
	playEnabled: boolean;
	/** Why the game can't be played yet, or only after another try to install the project's packages. */
	playDisabledReason: string;
	gizmoSnap: GizmoSnapPreferences;
	/** The object for which the viewport's context menu is open. */
	rightClickedObject?: GraphObject | undefined;
}

/**
 * The 3-D viewport: owns the engine and the edited scene, and runs the window's only render loop. Everything else is in the
 * modules beside this file: cameras.ts, picking.ts, pointer.ts, gizmo/, overlays/, toolbar/.
 */
export class EditorPreview extends Component<{ editor: Editor }, EditorPreviewState> implements Partial<EditScene> {
	// Absent before the start and during a reset.
	engine?: Engine;
	scene?: Scene;
	/** The editor's own camera. Loading a scene replaces it with the saved one. */
	camera?: EditorCamera;
	gizmo!: EditorPreviewGizmo;
	selectionOutlineLayer?: SelectionOutlineLayer;
	clusteredLightContainer?: LightCluster;
	statistics?: Stats;

	/** Plays the scene as a game, in place of the edited one. */
	play?: EditorPreviewPlayComponent;
	icons?: EditorPreviewIcons;
	axis?: EditorPreviewAxisHelper;
	/** The engine's own: it draws straight into what the user sees. */
	canvas: HTMLCanvasElement | null = null;
	/** The camera shown in the corner of the viewport. */
	previewCamera: Camera | null = null;
	/**
	 * The scene folder from which the content was completely loaded. A save touches a folder only when it is this one:
	 * the few objects of a failed load must never replace what the folder holds.
	 */
	loadedScenePath: string | null = null;

	override state: EditorPreviewState = {
		activeGizmo: "none",
		pickingEnabled: true,
		informationMessage: "",
		fixedDimensions: "fit",
		showStatsValues: false,
		playEnabled: false,
		playDisabledReason: "No project is open.",
		gizmoSnap: { ...defaultGizmoSnapPreferences },
	};

	/** False until the window's project is open. Before that, the empty scene would flash in another colour. */
	private _renderScene = false;
	private _isStarting = false;
	private _host: HTMLElement | null = null;
	private _mainView: EngineView | null = null;
	private readonly _pointer = new ViewportPointer(this.props.editor);
	private readonly _stops: (() => void)[] = [];
	private readonly _information = new Set<{ message: ReactNode }>();

	get renderScene(): boolean {
		return this._renderScene;
	}

	/** The scene that scene tree, inspector and commands refer to: that of a running game, or else the edited one. */
	get shownScene(): Scene | null {
		return (isGameRunning() ? this.play?.scene : this.scene) ?? null;
	}

	get lastPickingInfo() {
		return this._pointer.lastPickingInfo;
	}

	override componentDidMount() {
		const { editor } = this.props;
		this._stops.push(
			listen(onTextureAddedObservable, () => {
				checkProjectCachedCompressedTextures(editor).catch((error) => console.error("Compressed textures could not be checked.", error));
			}),
		);
	}

	/** React only removes the panel after an error. The scene is kept for the panel that replaces it. */
	override componentWillUnmount() {
		for (const stop of this._stops.splice(0)) {
			stop();
		}
		this.statistics?.dispose();
		this.engine?.stopRenderLoop();
		if (this.canvas) {
			this.engine?.unregisterView(this.canvas);
		}
	}

	/** Pauses the drawing of the edit scene; the canvas keeps its last frame. */
	setRenderScene(render: boolean): void {
		this._renderScene = render;
	}

	resize(): void {
		if (this.state.fixedDimensions === "fit") {
			this.engine?.resize();
		}
	}

	/** Gives the window a new engine with an empty scene. */
	async reset(): Promise<void> {
		if (!this._host) {
			return;
		}
		const { inspector, graph } = this.props.editor.layout;
		this.play?.stop();
		onSceneClosingObservable.notify();
		const scalingLevel = this.engine?.hardwareScalingLevel;
		this.loadedScenePath = null;
		this.axis?.stop();
		this.icons?.stop();
		this.statistics?.dispose();
		this.scene?.dispose();
		this.engine?.dispose();
		delete this.scene;
		delete this.engine;
		delete this.camera;
		this.previewCamera = null;
		inspector.setEditedObject(null);

		await this._start();
		const engine = this.engine as Engine | undefined; // a new one
		if (engine && scalingLevel !== undefined) {
			engine.hardwareScalingLevel = scalingLevel;
		}
		void graph.refresh();
	}

	setFixedDimensions(fixedDimensions: FixedDimensions): void {
		this.setState({ fixedDimensions });
		if (this.engine && this._mainView) {
			applyFixedDimensions(this.engine, this._mainView, fixedDimensions);
		}
	}

	/** Brings an object into view; without one, the first selected object of the scene tree. */
	focusObject(object?: unknown): void {
		const focused = object ?? this.props.editor.layout.graph.getSelectedNodes()[0]?.nodeData;
		if (this.shownScene && focused) {
			focusObject(this.shownScene, focused);
		}
	}

	switchToCamera(camera: Camera): void {
		switchToCamera(this.props.editor, camera);
	}

	/** Shows what a camera sees in the corner of the viewport; null hides it. */
	setCameraPreviewActive(camera: Camera | null): void {
		if (camera !== this.previewCamera && (camera === null || camera !== this.scene?.activeCamera)) {
			this.previewCamera = camera;
			this.forceUpdate();
		}
	}

	updateGizmoSnapPreferences(preferences: GizmoSnapPreferences): void {
		const gizmoSnap = roundGizmoSnapSteps(preferences);
		this.gizmo?.setSnapPreferences(gizmoSnap);
		this.setState({ gizmoSnap });
	}

	/** Selecting the present kind of gizmo again hides it. While a game runs there is no gizmo, and its keys do nothing. */
	setActiveGizmo(kind: GizmoType): void {
		if (isPlaying()) {
			return;
		}
		const activeGizmo = kind === this.state.activeGizmo ? "none" : kind;
		this.gizmo?.setGizmoType(activeGizmo);
		this.setState({ activeGizmo });
	}

	/** The pointer left the canvas, or something over the canvas took it. */
	handleMouseLeave(): void {
		this._pointer.leave();
	}

	/** Shows a message over the viewport until the returned function is called. Only the latest of several messages is visible. */
	showInformation(message: ReactNode): () => void {
		const line = { message };
		const showLatest = () => this.setState({ informationMessage: [...this._information].at(-1)?.message ?? "" });
		this._information.add(line);
		showLatest();
		return () => {
			this._information.delete(line);
			showLatest();
		};
	}

	/** See import-scene-file.tsx. */
	importSceneFile(absolutePath: string, isRemote = false, onMissing?: OnMissing): Promise<AssetContainer | null> {
		return importSceneFile(this.props.editor, absolutePath, isRemote, onMissing);
	}

	/** Disables clicks in the viewport until the returned function is called. */
	claimPointer(): () => void {
		return this._pointer.claim();
	}

	/** Returns the focus to the viewport after a toolbar control was used, so that keys fly the camera again. */
	readonly takeKeyboard = (event?: Event): void => {
		const view = this.engine?.inputElement;
		event ? focusAfterLayer(event, view) : view?.focus({ preventScroll: true });
	};

	/** While a context menu is open, the camera ignores the pointer. A locked camera still does so afterwards. */
	resumeCamera(): void {
		const camera = this.scene?.activeCamera;
		if (camera?.isAttached) {
			camera.inputs.attachElement(true);
		}
	}

	override render() {
		const { editor } = this.props;
		const { fixedDimensions, rightClickedObject, informationMessage, playEnabled, playDisabledReason } = this.state;
		const isGameOn = isPlaying();
		const isFixed = fixedDimensions !== "fit";
		const contextMenu = {
			editor,
			object: rightClickedObject,
			onOpenChange: (open: boolean) => {
				if (!open) {
					this._closeContextMenu();
				}
			},
		};
		return (
			<div className="relative h-full w-full">
				{/* Over the picture, which has all of the panel. */}
				<div
					data-testid="preview-toolbar"
					className={cn(
						"@container absolute inset-x-0 top-0 z-10 flex h-9.5 items-center justify-between gap-2 bg-card/85 px-1.5",
						hasGpu() && "backdrop-blur-sm",
					)}
				>
					{editor.layout?.preview && !isGameOn && <EditorPreviewToolbar editor={editor} />}
					{editor.layout?.preview && (
						<EditorPreviewPlayComponent editor={editor} enabled={playEnabled} disabledReason={playDisabledReason} ref={this._mountPlay} />
					)}
				</div>
				<div
					className="relative h-full overflow-hidden"
					data-testid="preview"
					data-shows-selection
					onDragOver={(event) => event.preventDefault()}
					onDrop={(event) => (isGameOn ? event.preventDefault() : handleDrop(editor, event))}
				>
					<EditorGraphContextMenu {...contextMenu}>
						<div
							ref={this._mountHost}
							className={`h-full w-full transition-colors duration-300 ${isFixed ? "bg-black" : "bg-background"}`}
							onPointerDown={(event) => this._pointer.press(event.nativeEvent)}
							onPointerUp={(event) => this._pointer.release(event.nativeEvent)}
							onDoubleClick={(event) => this._pointer.doubleClick(event.nativeEvent)}
							onPointerMove={(event) => this._pointer.move(event.nativeEvent)}
							onPointerLeave={() => this._pointer.leave()}
							onContextMenu={(event) => this._pointer.openMenu(event.nativeEvent)}
						/>
					</EditorGraphContextMenu>

					<EditorGraphContextMenu {...contextMenu}>
						<EditorPreviewIcons editor={editor} hidden={isGameOn} ref={this._mountIcons} />
					</EditorGraphContextMenu>

					{!isGameOn && this.previewCamera && this.scene && listShown(this.scene, "cameras").includes(this.previewCamera) && (
						<EditorPreviewCamera key={this.previewCamera.id} editor={editor} camera={this.previewCamera} hidden={false} />
					)}

					<EditorPreviewAxisHelper
						editor={editor}
						hidden={isFixed || isGameOn}
						ref={(axis) => {
							this.axis = axis ?? undefined;
						}}
					/>

					{this.play && <PlayCover {...this.play.state} />}

					<div
						role="status"
						className={`pointer-events-none absolute left-0 flex h-8 items-center gap-2 bg-black/50 px-4 text-white transition-all duration-300 ${informationMessage ? "top-9.5 opacity-100" : "-top-8 opacity-0"}`}
					>
						{/* While a spinner is animated, even invisibly, the browser prepares every frame. */}
						{informationMessage && <SpinnerUIComponent width="16" height="16" />}
						{informationMessage}
					</div>
				</div>
			</div>
		);
	}

	// Functions created in each render would be called after each render.
	private readonly _mountHost = (host: HTMLElement | null) => {
		this._host = host;
		if (host) {
			void this._start();
		}
	};

	private readonly _mountPlay = (play: EditorPreviewPlayComponent | null) => {
		this.play = play ?? undefined;
	};

	private readonly _mountIcons = (icons: EditorPreviewIcons | null) => {
		this.icons = icons ?? undefined;
		requestAnimationFrame(() => this.icons?.start());
	};

	private async _start() {
		if (this.engine || this._isStarting) {
			return;
		}
		this._isStarting = true;
		const { editor } = this.props;
		// The panel before this one, if an error took it away. During a reset it is this one, without a scene.
		const previous = editor.layout?.preview;
		try {
			await waitUntil(() => editor.path);
			if (previous?.scene) {
				this._renderScene = true;
				this.loadedScenePath = previous.loadedScenePath;
				this.updateGizmoSnapPreferences(previous.state.gizmoSnap);
				const { playEnabled, playDisabledReason } = previous.state;
				this.setState({ playEnabled, playDisabledReason });
				this._show(previous as EditScene); // with a scene it has all the rest
			} else {
				this._show(createEditScene(editor, await startEngine(editor)));
				this._startPhysicsWhenIdle();
			}
		} catch (error) {
			const reason = reasonOf(error);
			editor.layout.console.error(`The viewport could not be started: ${reason}`);
			// Nothing else shows either: a project is only opened where its scene can be drawn.
			showAlert(
				"The project can't be shown",
				`${reason} Update the graphics driver and the browser, then start the editor again. The browser's page chrome://gpu tells what is missing.`,
			);
		} finally {
			this._isStarting = false;
		}
	}

	/** This blocks the main thread for a moment. Only games need it, so it runs when nothing else is going on, such as a load. */
	private _startPhysicsWhenIdle() {
		requestIdleCallback(() => {
			if (this._renderScene) {
				void initializePhysics(this.props.editor);
			} else {
				setTimeout(() => this._startPhysicsWhenIdle(), 500);
			}
		});
	}

	private _show(editScene: EditScene) {
		const { engine, scene, camera, gizmo, selectionOutlineLayer, clusteredLightContainer } = editScene;
		gizmo.setCoordinatesMode((this.gizmo ?? gizmo).getCoordinateMode());
		Object.assign(this, { engine, scene, camera, gizmo, selectionOutlineLayer, clusteredLightContainer });
		const canvas = engine.getRenderingCanvas()!; // made by `startEngine`
		this.canvas = canvas;
		this._host?.replaceChildren(canvas);
		this._mainView = engine.registerView(canvas);
		applyFixedDimensions(engine, this._mainView, this.state.fixedDimensions);
		gizmo.setSnapPreferences(this.state.gizmoSnap);
		gizmo.setGizmoType(this.state.activeGizmo);
		engine.runRenderLoop(() => this._renderFrame());

		Tween.Scene = scene;
		Tween.DefaultEasing = { type: new CubicEase(), mode: EasingFunction.EASINGMODE_EASEINOUT };

		this.statistics = new Stats(this.props.editor);
		this.statistics.onValuesChangedObservable.add((values) => {
			if (this.state.showStatsValues) {
				this.setState({ statsValues: { ...values } });
			}
		});
		void this.axis?.start();
		this.icons?.start();
		this.forceUpdate();
	}

	/** Runs once for each view in a frame: for the viewport, and for the camera preview if it is shown. */
	private _renderFrame() {
		if (isPlaying()) {
			// While it is being prepared, nothing is drawn.
			if (isGameRunning()) {
				this.play?.drawGame();
			}
			return;
		}
		// When a save ends meanwhile, it resumes rendering, and each frame would advance the video's physics and particles.
		if (!this._renderScene || isRenderingVideo() || !this.scene?.activeCamera) {
			return;
		}
		this.scene.render();
		if (this.engine?.isInMainView) {
			this.axis?.draw();
		}
		if (!this.state.showStatsValues) {
			this.engine?.restWhenStill();
		}
	}

	private _closeContextMenu() {
		this.setState({ rightClickedObject: undefined });
		this.resumeCamera();
	}
}
