import {
	type Camera,
	ClusteredLightContainer,
	CubicEase,
	EasingFunction,
	type Engine,
	type EngineView,
	Scene,
	SelectionOutlineLayer,
	Tools,
	Vector3,
} from "korvale";
import { Component, type ReactNode } from "react";
import { Tween } from "../../../tools/animation/tween.ts";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { defaultGizmoSnapPreferences, type GizmoSnapPreferences, roundGizmoSnapSteps } from "../../../tools/scene/gizmo.ts";
import { saveSceneScreenshot } from "../../../tools/scene/screenshot.ts";
import { UniqueNumber, waitUntil } from "../../../tools/tools.ts";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import type { Editor } from "../../main.tsx";
import { onEditorMessage } from "../../messages.ts";
import { EditorCamera } from "../../nodes/camera.ts";
import { EditorGraphContextMenu } from "../graph/context-menu.tsx";
import type { GraphObject } from "../graph/tree-node.ts";
import { focusObject, switchToCamera } from "./cameras.ts";
import { EditorPreviewGizmo, type GizmoType } from "./gizmo/gizmo.ts";
import { EditorPreviewAxisHelper } from "./overlays/axis.tsx";
import { EditorPreviewCamera } from "./overlays/camera-preview.tsx";
import { EditorPreviewIcons } from "./overlays/icons.tsx";
import { ViewportPointer } from "./pointer.ts";
import { startEngine } from "./start-engine.ts";
import { Stats, type StatsValues } from "./stats.ts";
import { EditorPreviewToolbar } from "./toolbar.tsx";

export type FixedDimensions = "fit" | "720p" | "1080p" | "4k";

const fixedSizes: Record<Exclude<FixedDimensions, "fit">, [width: number, height: number]> = {
	"720p": [1280, 720],
	"1080p": [1920, 1080],
	"4k": [3840, 2160],
};

export interface EditorPreviewState {
	activeGizmo: GizmoType;
	pickingEnabled: boolean;
	/** Shown in a strip over the viewport; empty hides it. */
	informationMessage: ReactNode;
	fixedDimensions: FixedDimensions;
	showStatsValues: boolean;
	statsValues?: StatsValues;
	/** The project's packages are installed, so its game could be played. */
	playEnabled: boolean;
	gizmoSnap: GizmoSnapPreferences;
	/** The object for which the viewport's context menu is open. */
	rightClickedObject?: GraphObject | undefined;
}

/**
 * The 3-D viewport: owns engine and edit scene, and runs the window's one render loop. Behaviour lives in the modules
 * beside it: cameras.ts, picking.ts, pointer.ts, gizmo/, overlays/.
 */
export class EditorPreview extends Component<{ editor: Editor }, EditorPreviewState> {
	engine?: Engine;
	scene?: Scene;
	camera?: EditorCamera;
	gizmo!: EditorPreviewGizmo;
	icons?: EditorPreviewIcons;
	axis?: EditorPreviewAxisHelper;
	statistics?: Stats;
	canvas: HTMLCanvasElement | null = null;
	selectionOutlineLayer?: SelectionOutlineLayer;
	clusteredLightContainer?: ClusteredLightContainer;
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
		gizmoSnap: { ...defaultGizmoSnapPreferences },
	};

	private _renderScene = true;
	private _isStarting = false;
	private _workingCanvas: HTMLCanvasElement | null = null;
	private _mainView: EngineView | null = null;
	private readonly _pointer = new ViewportPointer(this.props.editor);

	get renderScene(): boolean {
		return this._renderScene;
	}

	get lastPickingInfo() {
		return this._pointer.lastPickingInfo;
	}

	override componentDidMount() {
		const { editor } = this.props;
		onEditorMessage("editor:gizmo", (kind) => this.setActiveGizmo(kind));
		onEditorMessage("editor:focus-selection", () => !isDomTextInputFocused() && this.focusObject());
		onEditorMessage("editor:edit-camera", () => editor.layout.inspector.setEditedObject(this.scene?.activeCamera ?? null));
		onEditorMessage("editor:screenshot", (size) => this.scene && void saveSceneScreenshot(this.scene, size));
	}

	/** Pauses the drawing of the edit scene; the canvas keeps its last picture. */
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
		if (!this.canvas) {
			return;
		}
		const scalingLevel = this.engine?.hardwareScalingLevel;
		this.loadedScenePath = null;
		this.axis?.stop();
		this.icons?.stop();
		this.statistics?.dispose();
		this.scene?.dispose();
		this.engine?.dispose();
		delete this.scene;
		delete this.engine;
		this.previewCamera = null;

		await this._start(this.canvas);
		const engine = this.engine as Engine | undefined;
		if (engine && scalingLevel !== undefined) {
			engine.hardwareScalingLevel = scalingLevel;
			engine.resize();
		}
	}

	setFixedDimensions(fixedDimensions: FixedDimensions): void {
		this.setState({ fixedDimensions });
		const { engine, canvas, _mainView: view } = this;
		if (!engine || !view || !canvas) {
			return;
		}
		delete view.customResize;
		if (fixedDimensions === "fit") {
			requestAnimationFrame(() => this.resize());
			return;
		}
		const [width, height] = fixedSizes[fixedDimensions];
		canvas.width = width;
		canvas.height = height;
		view.customResize = () => engine.setSize(width, height);
	}

	/** Brings an object into view; without one, the first selected object of the scene tree. */
	focusObject(object?: unknown): void {
		const focused = object ?? this.props.editor.layout.graph.getSelectedNodes()[0]?.nodeData;
		if (this.scene && focused) {
			focusObject(this.scene, focused);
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

	/** Asking for the gizmo that is already shown hides it. */
	setActiveGizmo(kind: GizmoType): void {
		const activeGizmo = kind === this.state.activeGizmo ? "none" : kind;
		this.gizmo?.setGizmoType(activeGizmo);
		this.setState({ activeGizmo });
	}

	/** The pointer left the canvas, or something over the canvas took it. */
	handleMouseLeave(): void {
		this._pointer.leave();
	}

	override render() {
		const { editor } = this.props;
		const { fixedDimensions, rightClickedObject, informationMessage } = this.state;
		const isFixed = fixedDimensions !== "fit";
		return (
			<div className="relative h-full w-full overflow-hidden" data-testid="preview">
				<EditorGraphContextMenu editor={editor} object={rightClickedObject} onOpenChange={(open) => !open && this._closeContextMenu()}>
					<canvas
						ref={(canvas) => this._mountCanvas(canvas)}
						tabIndex={-1}
						className={`h-full w-full touch-none select-none object-contain outline-none ${isFixed ? "bg-black" : "bg-background"}`}
						onPointerDown={(event) => this._pointer.press(event.nativeEvent)}
						onPointerUp={(event) => this._pointer.release(event.nativeEvent)}
						onDoubleClick={() => this._pointer.doubleClick()}
						onPointerMove={() => this._pointer.leave()}
						onPointerLeave={() => this._pointer.leave()}
					/>
				</EditorGraphContextMenu>

				<EditorGraphContextMenu editor={editor} object={rightClickedObject} onOpenChange={(open) => !open && this._closeContextMenu()}>
					<EditorPreviewIcons editor={editor} hidden={false} ref={(icons) => this._mountIcons(icons)} />
				</EditorGraphContextMenu>

				{this.previewCamera && this.scene?.cameras.includes(this.previewCamera) && (
					<EditorPreviewCamera key={this.previewCamera.id} editor={editor} camera={this.previewCamera} hidden={false} />
				)}

				<EditorPreviewAxisHelper
					editor={editor}
					hidden={isFixed}
					ref={(axis) => {
						this.axis = axis ?? undefined;
					}}
				/>

				<div className="absolute top-0 left-0 flex h-12 w-full items-center justify-between bg-background/80 px-2 backdrop-blur-sm">
					{editor.layout?.preview && <EditorPreviewToolbar editor={editor} />}
				</div>

				<div
					className={`pointer-events-none absolute left-0 flex h-10 items-center gap-2 bg-black/50 px-4 text-white transition-all duration-300 ${informationMessage ? "top-[45px] opacity-100" : "-top-[50px] opacity-0"}`}
				>
					<SpinnerUIComponent width="16" height="16" />
					{informationMessage}
				</div>
			</div>
		);
	}

	private _mountCanvas(canvas: HTMLCanvasElement | null) {
		if (canvas && canvas !== this.canvas) {
			this.canvas = canvas;
			void this._start(canvas);
		}
	}

	private _mountIcons(icons: EditorPreviewIcons | null) {
		this.icons = icons ?? undefined;
		requestAnimationFrame(() => this.icons?.start());
	}

	private async _start(canvas: HTMLCanvasElement) {
		if (this.engine || this._isStarting) {
			return;
		}
		this._isStarting = true;
		const { editor } = this.props;
		try {
			await waitUntil(() => editor.path);
			this._workingCanvas ??= document.createElement("canvas");
			const engine = await startEngine(editor, this._workingCanvas);
			this._createScene(engine, canvas);
		} catch (error) {
			editor.layout.console.error(`The viewport could not be started: ${error instanceof Error ? error.message : error}`);
		} finally {
			this._isStarting = false;
		}
	}

	private _createScene(engine: Engine, canvas: HTMLCanvasElement) {
		engine.inputElement = canvas;
		const scene = new Scene(engine);
		scene.pickOnPointerDown = scene.pickOnPointerUp = scene.pickOnPointerMove = false;

		this.camera = new EditorCamera("camera", Vector3.Zero(), scene);
		scene.activeCamera = this.camera;
		this.camera.attachControl(true);

		this.gizmo = new EditorPreviewGizmo(scene);
		this.gizmo.setSnapPreferences(this.state.gizmoSnap);
		this.gizmo.setGizmoType(this.state.activeGizmo);

		this.selectionOutlineLayer = new SelectionOutlineLayer("selectionOutline", scene);
		this.selectionOutlineLayer.outlineThickness = 4;

		this.clusteredLightContainer = new ClusteredLightContainer("Clustered Light Container", [], scene);
		this.clusteredLightContainer.id = Tools.RandomId();
		this.clusteredLightContainer.uniqueId = UniqueNumber.Get();

		this._mainView = engine.registerView(canvas);
		this.engine = engine;
		this.scene = scene;
		if (this.state.fixedDimensions !== "fit") {
			this.setFixedDimensions(this.state.fixedDimensions);
		}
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

	/** Runs once for each view of a frame: the viewport, and the camera preview while it is shown. */
	private _renderFrame() {
		if (!this._renderScene || !this.scene?.activeCamera) {
			return;
		}
		this.scene.render();
		if (!this.engine?.activeView?.camera) {
			this.axis?.scene?.render();
		}
	}

	private _closeContextMenu() {
		if (this.state.rightClickedObject) {
			this.setState({ rightClickedObject: undefined });
			const camera = this.scene?.activeCamera;
			if (camera?.isAttached) {
				camera.inputs.attachElement(true);
			}
		}
	}
}
