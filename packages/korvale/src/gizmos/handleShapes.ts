// The shapes of handles, in the space of a gizmo whose axes have length 1.

import { Color3 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import { type Mesh, MeshBuilder } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";

export interface GizmoAxis {
	name: "x" | "y" | "z";
	direction: Vector3;
	color: Color3;
	/** Carries shapes that stand along y to this axis. */
	fromUp: Matrix;
}

const quarter = Math.PI / 2;

function makeAxis(name: GizmoAxis["name"], direction: Vector3, color: Color3, rotation: Quaternion): GizmoAxis {
	return { name, direction, color, fromUp: rotation.toRotationMatrix() };
}

/**
 * Turning by -90° about z carries y to x, and by 90° about x carries y to z.
 */
export const gizmoAxes: readonly [x: GizmoAxis, y: GizmoAxis, z: GizmoAxis] = [
	makeAxis("x", new Vector3(1, 0, 0), new Color3(0.9, 0.2, 0.25), Quaternion.RotationAxis(new Vector3(0, 0, 1), -quarter)),
	makeAxis("y", new Vector3(0, 1, 0), new Color3(0.4, 0.8, 0.2), Quaternion.Identity()),
	makeAxis("z", new Vector3(0, 0, 1), new Color3(0.25, 0.5, 1), Quaternion.RotationAxis(new Vector3(1, 0, 0), quarter)),
];

/**
 * Moves along y first, then turns: (0, 0.9, 0) ends at (0.9, 0, 0) for x. Baked into the vertices,
 * this leaves the mesh's own transform free for the gizmo's root as parent.
 */
function place(mesh: Mesh, offset: Vector3, axis: GizmoAxis): Mesh {
	return mesh.bakeTransformIntoVertices(Matrix.Translation(offset.x, offset.y, offset.z).multiply(axis.fromUp));
}

function rod(scene: Scene, axis: GizmoAxis, from: number, to: number, diameter: number): Mesh {
	// A cylinder is centred on its origin, so from 0.1 to 0.8 it is 0.7 high and moves up by 0.45.
	const mesh = MeshBuilder.CreateCylinder("", { height: to - from, diameter, tessellation: 8 }, scene);
	return place(mesh, new Vector3(0, (from + to) / 2, 0), axis);
}

export function buildArrow(scene: Scene, axis: GizmoAxis): { shapes: Mesh[]; grip: Mesh } {
	// Centred at 0.9, the cone reaches from 0.775 to 1.025 and covers the end of the rod.
	const tip = MeshBuilder.CreateCylinder("", { height: 0.25, diameterTop: 0, diameterBottom: 0.12, tessellation: 16 }, scene);
	return {
		shapes: [rod(scene, axis, 0.1, 0.8, 0.025), place(tip, new Vector3(0, 0.9, 0), axis)],
		grip: rod(scene, axis, 0.15, 1.08, 0.18),
	};
}

/**
 * The grip starts at 0.18, outside the centre block's grip, which ends at 0.12.
 */
export function buildScaleArm(scene: Scene, axis: GizmoAxis): { shapes: Mesh[]; grip: Mesh } {
	const block = MeshBuilder.CreateBox("", { size: 0.12 }, scene);
	return {
		shapes: [rod(scene, axis, 0.1, 0.85, 0.025), place(block, new Vector3(0, 0.9, 0), axis)],
		grip: rod(scene, axis, 0.18, 1.05, 0.2),
	};
}

export function buildCenterBlock(scene: Scene): { shapes: Mesh[]; grip: Mesh } {
	return {
		shapes: [MeshBuilder.CreateBox("", { size: 0.14 }, scene)],
		grip: MeshBuilder.CreateBox("", { size: 0.24 }, scene),
	};
}

/** A quad between the two other axes. */
export function buildPlaneQuad(scene: Scene, axis: GizmoAxis): { shapes: Mesh[]; grip: Mesh } {
	// Compares by identity, so the axis must be an element of `gizmoAxes`; a copy would leave
	// three.
	const others = gizmoAxes.filter((other) => other !== axis);
	const center = others.reduce((sum, other) => sum.add(other.direction.scale(0.4)), Vector3.Zero());
	// Called twice, because a handle hides its grip and needs a separate visible mesh.
	const quad = () => {
		const mesh = MeshBuilder.CreateBox("", { width: 0.22, height: 0.002, depth: 0.22 }, scene);
		// Turns first, as the centre is already in the gizmo's space.
		return mesh.bakeTransformIntoVertices(axis.fromUp.multiply(Matrix.Translation(center.x, center.y, center.z)));
	};
	return { shapes: [quad()], grip: quad() };
}

export function buildRing(scene: Scene, axis: GizmoAxis): { shapes: Mesh[]; grip: Mesh } {
	// A diameter of 2 puts the ring at the ends of the axes.
	const ring = (thickness: number, tessellation: number) =>
		place(MeshBuilder.CreateTorus("", { diameter: 2, thickness, tessellation }, scene), Vector3.Zero(), axis);
	return { shapes: [ring(0.025, 48)], grip: ring(0.16, 24) };
}
