// Where the vertices of a drawn mesh are: changed by shapes and bones, then put to the place of each instance.

import type { NodeBuilder } from "three/webgpu";
import { tsl, type Value } from "../shaderWords.ts";

const { vec3, vec4, dot, cross, attribute } = tsl;

/**
 * The vertex attributes of an instance: three rows of its matrix, and numbers: marks (see `MeshCopy.marks`), the
 * entry of its surface and that of its mesh in their tables.
 */
export const placeAttributes = ["placeX", "placeY", "placeZ", "entries"] as const;

function readPlace() {
	const [x, y, z] = placeAttributes.slice(0, 3).map((name) => attribute(name, "vec4")) as [Value, Value, Value];
	return { x, y, z };
}

/** Carries positions, normals and tangents from the mesh's own space into that of the instance. */
export function placeInstance(builder: NodeBuilder): void {
	const { x, y, z } = readPlace();
	const position = vec4(tsl.positionLocal, 1).toVar();
	tsl.positionLocal.assign(vec3(dot(x, position), dot(y, position), dot(z, position)));
	if (builder.geometry!.hasAttribute("normal")) {
		tsl.normalLocal.assign(turnNormal(tsl.normalLocal.toVar()));
	}
}

/** Normals stay upright on stretched and mirrored meshes when the cross products of the matrix's columns carry them. */
export function turnNormal(normal: Value): Value {
	const { x, y, z } = readPlace();
	const first = vec3(x.x, y.x, z.x);
	const second = vec3(x.y, y.y, z.y);
	const third = vec3(x.z, y.z, z.z);
	const side = cross(second, third).toVar();
	const turned = side.mul(normal.x).add(cross(third, first).mul(normal.y), cross(first, second).mul(normal.z));
	return turned.mul(dot(first, side).sign()).normalize();
}
