/*
 * Draws a small camera body and the outline of the view volume for one camera in a utility layer.
 * Before that layer's scene renders, the update either hides everything or moves a root node to
 * the attached node, sizes the body for the viewer, and rebuilds the outline if the projection has
 * changed. Both meshes are children of the root, so they follow its pose and visibility. The
 * observer stays registered until `dispose`.
 */
import type { Camera } from "../cameras/index.ts";
import { StandardMaterial } from "../materials/standardMaterial.ts";
import { Color3 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import { LinesMesh, Mesh, MeshBuilder } from "../meshes/index.ts";
import type { Node } from "../scene/node.ts";
import { TransformNode } from "../scene/transformNode.ts";
import { viewHeightAt } from "./gizmo.ts";
import type { UtilityLayer } from "./utilityLayer.ts";

/** Length of the body as a share of the view's height. */
const bodyLength = 0.06;

/** Corners of the frustum in clip space. */
const clipCorners = [0, 1].flatMap((depth) =>
	[
		[-1, -1],
		[1, -1],
		[1, 1],
		[-1, 1],
	].map(([x, y]) => new Vector3(x, y, depth)),
);
/**
 * Corners 0 to 3 lie at depth 0, and 4 to 7 at depth 1. Each corner gives one edge at either end
 * and the one that joins them: corner 3 gives 3–0, 7–4 and 3–7. That makes 12 edges, or 24
 * indices.
 */
const edges = [0, 1, 2, 3].flatMap((corner) => {
	const next = (corner + 1) % 4;
	return [corner, next, corner + 4, next + 4, corner, corner + 4];
});

/** Shows a camera's position and frustum. */
export class CameraGizmo {
	readonly material: StandardMaterial;
	camera: Camera | null = null;
	/** The node at which it is shown, usually the camera itself. */
	attachedNode: Node | null = null;

	private readonly _root: TransformNode;
	private readonly _body: Mesh;
	private readonly _frustum: LinesMesh;
	private readonly _shownProjection = new Matrix();

	constructor(private readonly _layer: UtilityLayer) {
		const scene = _layer.utilityLayerScene;
		this.material = new StandardMaterial("camera gizmo", scene);
		this.material.diffuseColor = new Color3(0.5, 0.5, 0.5);
		this.material.emissiveColor = new Color3(0.5, 0.5, 0.5);
		this.material.disableLighting = true;
		this._root = new TransformNode("camera gizmo", scene);
		this._body = buildBody(_layer);
		this._body.material = this.material;
		this._body.parent = this._root;
		this._frustum = new LinesMesh("camera gizmo view", scene);
		this._frustum.color = new Color3(0.7, 0.7, 0.7);
		this._frustum.parent = this._root;
		this._frustum.alwaysSelectAsActiveMesh = true;
		scene.onBeforeRenderObservable.add(this._update);
	}

	private readonly _update = (): void => {
		const viewer = this._layer.camera;
		const { camera } = this;
		// Hidden while the viewer is this same camera, which would otherwise look out from inside
		// its own body.
		const isShown = camera !== null && viewer !== null && viewer !== camera && !camera.isDisposed();
		this._root.setEnabled(isShown);
		if (!isShown) {
			return;
		}
		// The scale is not taken over, so a scaled node doesn't distort the body or the frustum.
		(this.attachedNode ?? camera)
			.getWorldMatrix()
			.decompose(undefined, (this._root.rotationQuaternion ??= camera.absoluteRotation), this._root.position);
		// Grows with the view's height at this position, so that the body keeps its share of the
		// view: at a height of 10, it is 0.6 long. The root's position must be up to date before
		// this.
		const size = viewHeightAt(this._root.position, viewer) * bodyLength;
		this._body.scaling.set(size, size, size);
		const projection = camera.getProjectionMatrix();
		if (!projection.equals(this._shownProjection)) {
			this._shownProjection.copyFrom(projection);
			// The inverse projection leads from clip space back to the camera's view space, which
			// serves as the root's local space.
			const intoView = projection.inverse();
			const corners = clipCorners.map((corner) => Vector3.TransformPoint(corner, intoView));
			this._frustum.setVerticesData("position", Float32Array.from(corners.flatMap(({ x, y, z }) => [x, y, z])));
			this._frustum.setIndices(Uint32Array.from(edges));
		}
	};

	dispose(): void {
		this._layer.utilityLayerScene.onBeforeRenderObservable.remove(this._update);
		this._root.dispose();
		this.material.dispose();
		this.camera = null;
		this.attachedNode = null;
	}
}

/** A box with a lens in front and two reels on top; 1 long, looking along +z. */
function buildBody(layer: UtilityLayer): Mesh {
	const scene = layer.utilityLayerScene;
	const box = MeshBuilder.CreateBox("", { width: 0.35, height: 0.45, depth: 0.7 }, scene);
	const lens = MeshBuilder.CreateCylinder("", { height: 0.3, diameterTop: 0.4, diameterBottom: 0.2, tessellation: 16 }, scene);
	// The lens is 0.3 long, so centred at 0.5 it reaches from 0.35, the front of the box, to 0.65.
	lens.position.z = 0.5;
	lens.rotation.x = Math.PI / 2;
	const reels = [-0.18, 0.2].map((z) => {
		const reel = MeshBuilder.CreateCylinder("", { height: 0.15, diameter: 0.36, tessellation: 16 }, scene);
		reel.rotation.z = Math.PI / 2;
		reel.position.set(0, 0.38, z);
		return reel;
	});
	const body = Mesh.MergeMeshes([box, lens, ...reels])!; // none of them is empty
	body.name = "camera gizmo body";
	return body;
}
