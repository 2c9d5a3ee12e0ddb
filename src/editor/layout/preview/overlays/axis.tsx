/*
 * Draws three coloured axes in a helper scene of their own, on the engine of the viewport. `start`
 * builds that scene once the edited one exists, and `draw` renders it as soon as it is ready.
 * Before each render, `_update` turns the axes to match the edited camera, moves the HTML letters
 * onto their ends and looks for an end under the pointer. A tap uses the same search to choose the
 * direction of view. `stop` resets all of this, so that a later `start` begins afresh.
 */
import {
	type AbstractMesh,
	ArcRotateCamera,
	Camera,
	Color3,
	createHelperScene,
	MeshBuilder,
	Quaternion,
	type Scene,
	StandardMaterial,
	TransformNode,
	Vector3,
	Viewport,
} from "korvale";
import { Component, createRef } from "react";
import { Tween } from "../../../../tools/animation/tween.ts";
import { projectVectorOnScreen } from "../../../../tools/maths/projection.ts";
import { waitUntil } from "../../../../tools/tools.ts";
import { cn } from "../../../../ui/class-names.ts";
import type { Editor } from "../../../main.tsx";
import { lookAlong } from "../cameras.ts";

/** Side of the corner, in page pixels. */
const cornerSize = 164;

/**
 * A cylinder stands along Y, so `rotation` lays it along `direction`: a quarter turn about Z for
 * X, one about X for Z, none for Y.
 */
const axes: { name: "X" | "Y" | "Z"; color: string; rotation: Vector3; direction: Vector3 }[] = [
	{ name: "X", color: "#ff4466", rotation: new Vector3(0, 0, -Math.PI / 2), direction: new Vector3(1, 0, 0) },
	{ name: "Y", color: "#88ff44", rotation: new Vector3(0, 0, 0), direction: new Vector3(0, 1, 0) },
	{ name: "Z", color: "#4488ff", rotation: new Vector3(Math.PI / 2, 0, 0), direction: new Vector3(0, 0, 1) },
];

/** The small axes in the corner of the viewport; a click on one of their ends looks along that axis. */
export class EditorPreviewAxisHelper extends Component<{ editor: Editor; hidden: boolean }, { isSeen: boolean }> {
	scene: Scene | null = null;

	/** The canvas shows the axes, so their letters may be shown, too. */
	override state = { isSeen: false };

	/** The shaders of the axes are built. */
	private _isReady = false;
	/** How many frames the canvas had shown when the axes were first drawn. */
	private _firstFrame: number | null = null;
	private _root: TransformNode | null = null;
	private _hovered: AbstractMesh | null = null;
	/** The last view for which the axes were drawn, since it usually hasn't changed. */
	private _seen: readonly number[] = [];
	private readonly _ends = new Map<string, AbstractMesh>();
	private readonly _labels = createRef<HTMLDivElement>();

	get enabled(): boolean {
		return this.scene !== null;
	}

	get isUnderPointer(): boolean {
		return this._hovered !== null;
	}

	async start(): Promise<void> {
		const { preview } = this.props.editor.layout;
		await waitUntil(() => preview.scene);
		// Checked after the wait, since two calls may have waited together: the second then finds
		// the scene of the first and builds nothing.
		if (this.scene || !preview.engine) {
			return;
		}
		const scene = createHelperScene(preview.engine);
		this.scene = scene;
		// The axes are drawn over a finished image, which clearing would wipe out.
		scene.autoClear = false;
		this._build(scene);
		scene.onBeforeRenderObservable.add(() => this._update());
		scene.onPointerTapObservable.add(({ event }) => this._tap(event));
		// `scene` is a plain field, so React must be told to render before the letters lose their
		// `hidden`.
		this.forceUpdate();
		void scene.whenReadyAsync().then(() => {
			// After a stop and a new start, the promise of the old scene must not mark the new one
			// as ready.
			this._isReady ||= scene === this.scene;
		});
	}

	/** Over the edited scene. */
	draw(): void {
		if (this._isReady) {
			this.scene?.render();
		}
	}

	stop(): void {
		this.scene?.dispose();
		this.scene = null;
		this._isReady = false;
		this._firstFrame = null;
		this.setState({ isSeen: false });
		this._root = null;
		this._hovered = null;
		this._ends.clear();
		// With nothing to compare to, the first update of the next scene sets its rotation,
		// viewport and letters even if the view is the same.
		this._seen = [];
		this.forceUpdate();
	}

	override componentWillUnmount() {
		this.scene?.dispose();
		this.scene = null;
	}

	override render() {
		return (
			<div
				ref={this._labels}
				hidden={this.props.hidden || !this.enabled}
				className={cn("pointer-events-none absolute inset-0 overflow-hidden", !this.state.isSeen && "invisible")}
			>
				{axes.map(({ name }) => (
					<span key={name} className="absolute top-0 left-0 font-semibold text-black/50 text-xs">
						{name}
					</span>
				))}
			</div>
		);
	}

	private _build(scene: Scene) {
		// This camera stays still and the root turns instead. Its view is 2 units wide on 164 page
		// pixels, so an end at 0.5 lies at most 41 pixels from the middle of the corner.
		const camera = new ArcRotateCamera("cam", -Math.PI / 2, Math.PI / 2, 3.5, Vector3.Zero(), scene);
		camera.mode = Camera.ORTHOGRAPHIC_CAMERA;
		camera.orthoLeft = camera.orthoBottom = -1;
		camera.orthoRight = camera.orthoTop = 1;
		scene.activeCamera = camera;

		const root = new TransformNode("dummy", scene);
		// `_update` copies into this quaternion, so it has to exist.
		root.rotationQuaternion = Quaternion.Identity();
		this._root = root;
		for (const { name, color, rotation, direction } of axes) {
			const material = createMaterial(scene, Color3.FromHexString(color), 1);
			const cylinder = MeshBuilder.CreateCylinder("cylinder", { diameter: 0.03, height: 0.5, subdivisions: 32 }, scene);
			// Half its height, so that it reaches from the origin to 0.5, the middle of the end.
			cylinder.position = direction.scale(0.25);
			cylinder.rotation = rotation.clone();
			cylinder.material = material;
			cylinder.parent = root;
			// Only the positive ends are kept by name, as only they carry a letter. The black ones
			// opposite can still be clicked.
			this._ends.set(name, this._createEnd(scene, root, direction, material));
			this._createEnd(scene, root, direction.scale(-1), createMaterial(scene, Color3.Black(), 0.25));
		}
	}

	private _createEnd(scene: Scene, root: TransformNode, axis: Vector3, material: StandardMaterial): AbstractMesh {
		const sphere = MeshBuilder.CreateSphere("sphere", { diameter: 0.2, segments: 32 }, scene);
		sphere.position = axis.scale(0.5);
		sphere.material = material;
		// Marks the mesh as an end for `_hover` and gives `_tap` the direction, which is negated
		// for a black end.
		sphere.metadata = { axis };
		sphere.parent = root;
		return sphere;
	}

	private _update() {
		const { preview } = this.props.editor.layout;
		const scene = this.scene;
		const engine = preview.engine;
		if (!scene || !engine || engine.isDozing || !this._root) {
			return;
		}
		const rotation = preview.scene?.activeCamera?.absoluteRotation;
		if (!rotation) {
			return;
		}
		// With software rendering, a frame comes to the canvas up to a second later.
		const frameCount = engine.renderer?.frameCount ?? 0;
		this._firstFrame ??= frameCount;
		if (!this.state.isSeen && frameCount > this._firstFrame) {
			this.setState({ isSeen: true });
		}
		const size = cornerSize / engine.hardwareScalingLevel;
		const width = engine.getRenderWidth();
		const height = engine.getRenderHeight();
		const { x, y, z, w } = rotation;
		// Letters aren't placed while hidden, so being shown again has to count as a change.
		const seen = [x, y, z, w, size, width, height, this._labels.current?.hidden ? 0 : 1];
		if (seen.some((value, index) => value !== this._seen[index])) {
			this._seen = seen;
			// The inverse shows the axes as the edited camera sees them: if it looks along X, the
			// X axis points straight away from the viewer.
			this._root.rotationQuaternion!.copyFrom(rotation.inverse());
			// In fractions of the canvas, from its bottom left. At a scaling level of 0.5, `size`
			// is 328; on 1640 by 820 render pixels, the corner starts at 0.8 and is 0.2 wide and
			// 0.4 high.
			scene.activeCamera!.viewport = new Viewport(1 - size / width, 0, size / width, size / height);
			this._placeLabels(scene);
		}
		// Outside the check above, since the pointer also moves while the view stands still.
		this._hover(scene);
	}

	private _placeLabels(scene: Scene) {
		const labels = this._labels.current;
		if (!labels || labels.hidden) {
			return;
		}
		// The letters are found by index, so `render` must list them in the order of `axes` with
		// no other child between.
		for (const [index, { name }] of axes.entries()) {
			const position = projectVectorOnScreen(this._ends.get(name)!.getAbsolutePosition(), scene);
			// Measured from the top of the corner, which stands at the bottom of the viewport.
			const top = labels.clientHeight - (cornerSize - position.y);
			(labels.children[index] as HTMLElement).style.transform = `translate(${position.x}px, ${top}px) translate(-50%, -50%)`;
		}
	}

	private _hover(scene: Scene) {
		const { preview } = this.props.editor.layout;
		const mesh = scene.pick(scene.pointerX, scene.pointerY, (mesh) => Boolean(mesh.metadata?.["axis"])).pickedMesh;
		if (this._hovered && this._hovered !== mesh) {
			Tween.killTweensOf(this._hovered);
			void Tween.create(this._hovered, 0.35, { scaling: Vector3.One() });
			this._hovered = null;
		}
		if (mesh) {
			this._hovered = mesh;
			mesh.scaling.set(1.4, 1.4, 1.4);
			preview.handleMouseLeave();
		}
	}

	private _tap(event: PointerEvent) {
		const edited = this.props.editor.layout.preview.scene;
		// Before they are drawn, the axes don't know yet where they stand.
		if (this.scene && this._firstFrame !== null) {
			// A fast second click arrives before the next frame.
			this._hover(this.scene);
		}
		// Without an end under the pointer, the tap goes on to the other listeners.
		if (this._hovered && edited?.activeCamera) {
			event.stopImmediatePropagation();
			lookAlong(edited, this._hovered.metadata!["axis"]);
		}
	}
}

function createMaterial(scene: Scene, color: Color3, alpha: number): StandardMaterial {
	const material = new StandardMaterial("", scene);
	material.diffuseColor = Color3.Black();
	material.emissiveColor = color;
	material.disableLighting = true;
	material.alpha = alpha;
	return material;
}
