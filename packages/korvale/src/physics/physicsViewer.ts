/*
 * Shows collision shapes as wireframe meshes in a utility layer over the scene. Each outline is
 * built once, from the body's shape and the node's size at that moment, with offset and size baked
 * into its vertices. Its own transform thus stays free for the position and rotation of the body,
 * which are copied before each render. Outlines stay in a list until they are hidden or the viewer
 * is disposed.
 */
import { UtilityLayer } from "../gizmos/utilityLayer.ts";
import { StandardMaterial } from "../materials/index.ts";
import { Color3 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import { AbstractMesh, Mesh, MeshBuilder } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";
import type { TransformNode } from "../scene/transformNode.ts";
import { getBodyMatrix } from "./physicsJoint.ts";
import { PhysicsShapeType } from "./physicsKinds.ts";
import type { PhysicsShape } from "./physicsShape.ts";
import { getShapeFrame, layLengthwise, measureNode } from "./simulation/measure.ts";

interface Shown {
	node: TransformNode;
	outline: Mesh;
}

/** Draws the collision shapes as lines over the scene, because most of them are inside of their meshes. */
export class PhysicsViewer {
	private readonly _shown: Shown[] = [];
	private readonly _layer: UtilityLayer;
	private readonly _material: StandardMaterial;
	private readonly _following;

	constructor(private readonly _scene: Scene) {
		this._layer = new UtilityLayer(_scene);
		this._layer.pickingEnabled = false;
		this._material = new StandardMaterial("physics viewer", this._layer.utilityLayerScene);
		// The orange comes from the emissive colour alone, so the lines look the same under any
		// lights.
		this._material.diffuseColor = new Color3(0, 0, 0);
		this._material.emissiveColor = new Color3(1, 0.55, 0.1);
		this._material.disableLighting = true;
		this._material.wireframe = true;
		this._following = _scene.onBeforeRenderObservable.add(() => this._follow());
	}

	showBody(node: TransformNode): void {
		const shape = node.physicsBody?.shape;
		if (shape) {
			const outline = createOutline(shape, node, this._layer.utilityLayerScene);
			outline.material = this._material;
			// `_follow` decomposes into this quaternion, so it has to exist before the first call.
			outline.rotationQuaternion = new Quaternion();
			this._shown.push({ node, outline });
			this._follow();
		}
	}

	private _follow(): void {
		for (const { node, outline } of this._shown) {
			// A node that has lost its body keeps its outline where it was last.
			if (node.physicsBody) {
				getBodyMatrix(node.physicsBody).decompose(undefined, outline.rotationQuaternion!, outline.position); // set when it was made
			}
		}
	}

	hideBodies(): void {
		// `splice(0)` empties the list as it returns the entries, so `_follow` can't move an
		// outline that is gone.
		for (const { outline } of this._shown.splice(0)) {
			outline.dispose();
		}
	}

	dispose(): void {
		this._scene.onBeforeRenderObservable.remove(this._following);
		this._shown.splice(0);
		this._layer.dispose();
	}
}

function createOutline({ type, parameters }: PhysicsShape, node: TransformNode, scene: Scene): Mesh {
	const frame = getShapeFrame(node.computeWorldMatrix(true), node.getAbsoluteRotation());
	const source = parameters.mesh ?? (node instanceof AbstractMesh ? node : null);
	const positions = source?.getVerticesData("position");
	// Without vertex positions, these two types end up as the box at the bottom. A convex hull is
	// drawn with the triangles of its source mesh.
	if (positions && (type === PhysicsShapeType.MESH || type === PhysicsShapeType.CONVEX_HULL)) {
		const outline = new Mesh("body", scene);
		outline.setVerticesData("position", positions);
		outline.setIndices(source?.getIndices() ?? []);
		outline.bakeTransformIntoVertices(frame);
		return outline;
	}
	const { center, half } = parameters.size ? { center: Vector3.Zero(), half: parameters.size.scale(0.5) } : measureNode(node, frame);
	const [width, height, depth] = half.scale(2).asArray() as [number, number, number];
	const { half: reach, radius, rotation } = layLengthwise(type, node, half);
	// A sphere takes the largest side: 40 × 20 × 10 gives a diameter of 40. A capsule is never
	// shorter than its two round ends: radius 30 and reach 20 give a height of 60.
	const outline =
		type === PhysicsShapeType.SPHERE
			? MeshBuilder.CreateSphere("body", { diameter: Math.max(width, height, depth), segments: 8 }, scene)
			: type === PhysicsShapeType.CYLINDER
				? MeshBuilder.CreateCylinder("body", { diameter: 2 * radius, height: 2 * reach, tessellation: 16 }, scene)
				: type === PhysicsShapeType.CAPSULE
					? MeshBuilder.CreateCapsule("body", { radius, height: 2 * Math.max(reach, radius) }, scene)
					: MeshBuilder.CreateBox("body", { width, height, depth }, scene);
	return outline.bakeTransformIntoVertices(Matrix.Compose(Vector3.One(), rotation, center));
}
