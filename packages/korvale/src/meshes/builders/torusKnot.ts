import { Vector3 } from "../../maths/vector3.ts";
import type { VertexData } from "../vertexData.ts";
import { buildGrid, countOf, orient } from "./surface.ts";

export interface TorusKnotOptions {
	radius?: number;
	/** Radius of the tube. */
	tube?: number;
	/** Steps along the tube. */
	radialSegments?: number;
	/** Steps around the tube. */
	tubularSegments?: number;
	/** How often the tube winds about the axis, and through the hole. */
	p?: number;
	q?: number;
	sideOrientation?: number;
}

export function CreateTorusKnotVertexData(options: TorusKnotOptions = {}): VertexData {
	const { radius = 2, tube = 0.5, p = 2, q = 3 } = options;
	const pointAt = (share: number): Vector3 => {
		const angle = share * p * 2 * Math.PI;
		const wave = (angle * q) / p;
		const reach = (radius / 2) * (2 + Math.cos(wave));
		return new Vector3(reach * Math.cos(angle), reach * Math.sin(angle), (radius / 2) * Math.sin(wave));
	};
	const data = buildGrid(countOf(options.tubularSegments, 32, 3), countOf(options.radialSegments, 32, 3), (u, v, writer) => {
		const center = pointAt(v % 1);
		const ahead = pointAt((v % 1) + 0.001);
		const along = ahead.subtract(center).normalize();
		// The direction from the axis rotates with the curve and never lies along it.
		const side = along.cross(ahead.add(center)).normalize();
		const out = side.cross(along);
		const angle = (u % 1) * 2 * Math.PI;
		const normal = out.scale(Math.cos(angle)).addInPlace(side.scale(-Math.sin(angle)));
		writer.add(center.x + tube * normal.x, center.y + tube * normal.y, center.z + tube * normal.z, normal.x, normal.y, normal.z, u, v);
	});
	return orient(data, options.sideOrientation);
}
