// Where the vertices of a drawn mesh are: changed by shapes and bones, then put to the place of each instance.

import type { NodeBuilder } from "three/webgpu";
import { tsl, type Value } from "../shaderWords.ts";

const { vec3, vec4, dot, cross, attribute } = tsl;

/** The vertex attributes that hold the place of an instance: three rows of its matrix. */
export const placeAttributes = ["placeX", "placeY", "placeZ"] as const;

function readPlace() {
	const [x, y, z] = placeAttributes.map((name) => attribute(name, "vec4")) as [Value, Value, Value];
	return { x, y, z };
}

/** Carries positions, normals and tangents from the mesh's own space into that of the instance. */
export function placeInstance(builder: NodeBuilder): void {
	const { x, y, z } = readPlace();
	const position = vec4(tsl.positionLocal, 1).toVar();
	tsl.positionLocal.assign(vec3(dot(x, position), dot(y, position), dot(z, position)));
	if (!builder.geometry!.hasAttribute("normal")) {
		return;
	}
	// Normals stay upright on stretched and mirrored meshes when the columns' cross products carry them.
	const columns = [vec3(x.x, y.x, z.x), vec3(x.y, y.y, z.y), vec3(x.z, y.z, z.z)] as [Value, Value, Value];
	const side = cross(columns[1], columns[2]).toVar();
	const normal = tsl.normalLocal.toVar();
	const turned = side
		.mul(normal.x)
		.add(cross(columns[2], columns[0]).mul(normal.y))
		.add(cross(columns[0], columns[1]).mul(normal.z))
		.mul(dot(columns[0], side).sign());
	tsl.normalLocal.assign(turned.normalize());
	if (builder.geometry!.hasAttribute("tangent")) {
		const tangent = tsl.tangentLocal.toVar();
		tsl.tangentLocal.assign(columns[0].mul(tangent.x).add(columns[1].mul(tangent.y), columns[2].mul(tangent.z)));
	}
}
