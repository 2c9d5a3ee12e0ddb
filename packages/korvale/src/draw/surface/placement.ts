// Where the vertices of a drawn mesh are: changed by shapes and bones, then put to the place of each instance.

import type { NodeBuilder } from "three/webgpu";
import { readPlaceRow } from "../library/movedPlace.ts";
import type { placeRows } from "../parameters.ts";
import { tsl, type Value } from "../shaderWords.ts";

const { vec3, vec4, dot, cross } = tsl;

/** `rows`: of another table than the present one. */
export function readPlace(rows?: typeof placeRows) {
	if (!rows) {
		return { x: readPlaceRow("x").toVar(), y: readPlaceRow("y").toVar(), z: readPlaceRow("z").toVar() };
	}
	return { x: rows.row("x").toVar(), y: rows.row("y").toVar(), z: rows.row("z").toVar() };
}

/** Carries a position from the mesh's own space into that of the instance. */
export function putToPlace(corner: Value, { x, y, z } = readPlace()): Value {
	const position = vec4(corner, 1).toVar();
	return vec3(dot(x, position), dot(y, position), dot(z, position));
}

/** Carries positions and normals from the mesh's own space into that of the instance. */
export function placeInstance(builder: NodeBuilder): void {
	const place = readPlace();
	tsl.positionLocal.assign(putToPlace(tsl.positionLocal, place));
	if (builder.geometry.hasAttribute("normal")) {
		tsl.normalLocal.assign(turnNormal(tsl.normalLocal.toVar(), place));
	}
}

/** Normals stay upright on stretched and mirrored meshes when the cross products of the matrix's columns carry them. */
export function turnNormal(normal: Value, { x, y, z } = readPlace()): Value {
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
