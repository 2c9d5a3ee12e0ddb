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
import { getShapeFrame, measureNode } from "./simulation/measure.ts";

interface Shown {
	node: TransformNode;
	outline: Mesh;
}

/** Draws the shapes with which bodies collide, as lines over the scene: most of them lie within what they stand for. */
export class PhysicsViewer {
	private readonly shown: Shown[] = [];
	private readonly layer: UtilityLayer;
	private readonly material: StandardMaterial;
	private readonly following;

	constructor(private readonly scene: Scene) {
		this.layer = new UtilityLayer(scene);
		this.layer.pickingEnabled = false;
		this.material = new StandardMaterial("physics viewer", this.layer.utilityLayerScene);
		this.material.diffuseColor = new Color3(0, 0, 0);
		this.material.emissiveColor = new Color3(1, 0.55, 0.1);
		this.material.disableLighting = true;
		this.material.wireframe = true;
		this.following = scene.onBeforeRenderObservable.add(() => this.follow());
	}

	showBody(node: TransformNode): void {
		const shape = node.physicsBody?.shape;
		if (shape) {
			const outline = createOutline(shape, node, this.layer.utilityLayerScene);
			outline.material = this.material;
			outline.rotationQuaternion = new Quaternion();
			this.shown.push({ node, outline });
			this.follow();
		}
	}

	private follow(): void {
		for (const { node, outline } of this.shown) {
			if (node.physicsBody) {
				getBodyMatrix(node.physicsBody).decompose(undefined, outline.rotationQuaternion!, outline.position); // set when it was made
			}
		}
	}

	hideBodies(): void {
		for (const { outline } of this.shown.splice(0)) {
			outline.dispose();
		}
	}

	dispose(): void {
		this.scene.onBeforeRenderObservable.remove(this.following);
		this.shown.splice(0);
		this.layer.dispose();
	}
}

function createOutline({ type, parameters }: PhysicsShape, node: TransformNode, scene: Scene): Mesh {
	const frame = getShapeFrame(node.computeWorldMatrix(true), node.getAbsoluteRotation());
	const source = parameters.mesh ?? (node instanceof AbstractMesh ? node : null);
	const positions = source?.getVerticesData("position");
	if (positions && (type === PhysicsShapeType.MESH || type === PhysicsShapeType.CONVEX_HULL)) {
		const outline = new Mesh("body", scene);
		outline.setVerticesData("position", positions);
		outline.setIndices(source?.getIndices() ?? []);
		outline.bakeTransformIntoVertices(frame);
		return outline;
	}
	const { center, half } = parameters.size ? { center: Vector3.Zero(), half: parameters.size.scale(0.5) } : measureNode(node, frame);
	const [width, height, depth] = half.scale(2).asArray() as [number, number, number];
	const diameter = Math.max(width, depth);
	const outline =
		type === PhysicsShapeType.SPHERE
			? MeshBuilder.CreateSphere("body", { diameter: Math.max(diameter, height), segments: 8 }, scene)
			: type === PhysicsShapeType.CYLINDER
				? MeshBuilder.CreateCylinder("body", { diameter, height, tessellation: 16 }, scene)
				: type === PhysicsShapeType.CAPSULE
					? MeshBuilder.CreateCapsule("body", { radius: diameter / 2, height: Math.max(height, diameter) }, scene)
					: MeshBuilder.CreateBox("body", { width, height, depth }, scene);
	return outline.bakeTransformIntoVertices(Matrix.Translation(center.x, center.y, center.z));
}
