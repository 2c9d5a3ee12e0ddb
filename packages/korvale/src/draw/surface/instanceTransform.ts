// Where the vertices of a drawn mesh are: morphed and skinned, then transformed by the matrix of each instance.

import type { NodeBuilder } from "three/webgpu";
import { readTransformRow } from "../threeInternals/movedTransform.ts";
import { tsl, type Value } from "../tsl.ts";
import type { transformRows } from "../valueTable.ts";

const { vec3, vec4, dot, cross } = tsl;

/** `rows`: of another table than the present one. */
export function readTransform(rows?: typeof transformRows) {
	if (!rows) {
		return { x: readTransformRow("x").toVar(), y: readTransformRow("y").toVar(), z: readTransformRow("z").toVar() };
	}
	return { x: rows.row("x").toVar(), y: rows.row("y").toVar(), z: rows.row("z").toVar() };
}

/** Transforms a position from the mesh's own space into that of the instance. */
export function applyTransform(vertex: Value, { x, y, z } = readTransform()): Value {
	const position = vec4(vertex, 1).toVar();
	return vec3(dot(x, position), dot(y, position), dot(z, position));
}

/** Transforms positions and normals from the mesh's own space into that of the instance. */
export function transformInstance(builder: NodeBuilder): void {
	const transform = readTransform();
	tsl.positionLocal.assign(applyTransform(tsl.positionLocal, transform));
	if (builder.geometry.hasAttribute("normal")) {
		tsl.normalLocal.assign(transformNormal(tsl.normalLocal.toVar(), transform));
	}
}

/** Normals stay upright on stretched and mirrored meshes when they are transformed by the cross products of the matrix's columns. */
export function transformNormal(normal: Value, { x, y, z } = readTransform()): Value {
	const first = vec3(x.x, y.x, z.x);
	const second = vec3(x.y, y.y, z.y);
	const third = vec3(x.z, y.z, z.z);
	const side = cross(second, third).toVar();
	const turned = side.mul(normal.x).add(cross(third, first).mul(normal.y), cross(first, second).mul(normal.z));
	const upright = turned.mul(dot(first, side).sign()).toVar();
	// Some files have faces without a normal: light from above is better than none at all.
	return upright
		.dot(upright)
		.greaterThan(0)
		.select(upright, vec3(0, 1, 0))
		.normalize();
}
