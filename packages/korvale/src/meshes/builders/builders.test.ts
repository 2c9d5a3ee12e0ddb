/*
 * Builds the vertex data of the shapes directly, without engine, scene or mesh, and checks it by
 * geometry. A table pairs build calls with the expected half extents; one parametrised test
 * measures the positions and hands the triangles to `countFaults`, which compares winding and
 * normals with a direction away from a point inside. The same function serves to prove that a back
 * side is turned. The torus knot and the height map have tests of their own, since neither fits
 * the table's measure of size and inside.
 */
import { describe, expect, test } from "vitest";
import { Color3 } from "../../maths/color.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { VertexData } from "../vertexData.ts";
import { CreateBoxVertexData } from "./box.ts";
import { CreateCapsuleVertexData } from "./capsule.ts";
import { CreateCylinderVertexData } from "./cylinder.ts";
import { CreateGroundFromHeightMapVertexData, CreateGroundVertexData } from "./ground.ts";
import { CreatePlaneVertexData } from "./plane.ts";
import { CreateSphereVertexData } from "./sphere.ts";
import { CreateTorusVertexData } from "./torus.ts";
import { CreateTorusKnotVertexData } from "./torusKnot.ts";

/**
 * One row of the table. `build` passes `sideOrientation` on where the back side test needs it; the
 * other entries ignore it.
 */
interface Shape {
	build: (sideOrientation?: number) => VertexData;
	/** Half the size on each axis. */
	half: [number, number, number];
	/** A point inside the surface near to a point on it; for shapes that hold their centre it is the centre. */
	inside?: (point: Vector3) => Vector3;
}

/**
 * The point of a ring's centre line nearest to a surface point: for radius 50, (60, 0, 0) gives
 * (50, 0, 0). A torus needs this because its own centre lies in the hole, so the inner half of the
 * tube faces towards it.
 */
const ringCenter = (radius: number) => (point: Vector3) => new Vector3(point.x, 0, point.z).normalize().scaleInPlace(radius);

/**
 * Counts matter for the sizes: a round shape reaches its full width on x and z only if its columns
 * are a multiple of four. The sphere with 4.7 segments has 4 rows and 8 columns, so it still
 * touches 1 on each axis.
 */
const shapes: Record<string, Shape> = {
	box: { build: (sideOrientation) => CreateBoxVertexData({ width: 100, height: 40, depth: 60, sideOrientation }), half: [50, 20, 30] },
	sphere: { build: (sideOrientation) => CreateSphereVertexData({ diameter: 100, segments: 16, sideOrientation }), half: [50, 50, 50] },
	"sphere with a fractional count": { build: () => CreateSphereVertexData({ diameter: 2, segments: 4.7 }), half: [1, 1, 1] },
	capsule: {
		build: (sideOrientation) => CreateCapsuleVertexData({ radius: 25, height: 100, subdivisions: 4, sideOrientation }),
		half: [25, 50, 25],
	},
	"capsule that is a sphere": {
		// Twice the radius equals the height, so no straight part remains and both round ends meet
		// in one ring.
		build: () => CreateCapsuleVertexData({ radius: 50, height: 100, subdivisions: 32.5, topCapSubdivisions: 8.2 }),
		half: [50, 50, 50],
	},
	cylinder: { build: (sideOrientation) => CreateCylinderVertexData({ height: 100, diameter: 30, sideOrientation }), half: [15, 50, 15] },
	cone: { build: () => CreateCylinderVertexData({ height: 10, diameterTop: 0, diameterBottom: 10, subdivisions: 3.3 }), half: [5, 5, 5] },
	torus: {
		build: (sideOrientation) => CreateTorusVertexData({ diameter: 100, thickness: 20, tessellation: 32, sideOrientation }),
		half: [60, 10, 60],
		inside: ringCenter(50),
	},
	plane: { build: () => CreatePlaneVertexData({ size: 100 }), half: [50, 50, 0], inside: () => new Vector3(0, 0, 1) },
	ground: {
		build: () => CreateGroundVertexData({ width: 100, height: 60, subdivisions: 2.3 }),
		half: [50, 0, 30],
		// A flat surface has no inside, so a point one unit below stands in for it and makes
		// "outwards" point up.
		inside: () => new Vector3(0, -1, 0),
	},
};

/** How many triangles show their front, or have their normals, on the wrong side. */
function countFaults(data: VertexData, inside: (point: Vector3) => Vector3): number {
	const point = (index: number) => Vector3.FromArray(data.positions!, index * 3);
	let faults = 0;
	for (let at = 0; at < data.indices!.length; at += 3) {
		const [a, b, c] = [0, 1, 2].map((corner) => data.indices![at + corner]!);
		const center = point(a!)
			.add(point(b!))
			.add(point(c!))
			.scale(1 / 3);
		const outwards = center.subtract(inside(center));
		// The cross product of the edges (a - b) and (c - b) points to the side from which the
		// triangle shows its front.
		const front = point(a!)
			.subtract(point(b!))
			.cross(point(c!).subtract(point(b!)));
		const normal = Vector3.FromArray(data.normals!, a! * 3);
		// Both conditions must hold strictly, so a triangle without area is a fault too: its
		// `front` is the zero vector. Only the normal of the first corner is looked at.
		faults += front.dot(outwards) > 0 && normal.dot(front) > 0 ? 0 : 1;
	}
	return faults;
}

describe.each(Object.entries(shapes))("%s", (_name, { build, half, inside = () => Vector3.Zero() }) => {
	test("has its size, and shows its front and normals to the outside", () => {
		const data = build();
		for (const axis of [0, 1, 2]) {
			const values = data.positions!.filter((_, index) => index % 3 === axis);
			expect(Math.max(...values)).toBeCloseTo(half[axis]!, 4);
			// The largest and smallest value cancel out only when the shape is centred on the
			// origin.
			expect(Math.max(...values) + Math.min(...values)).toBeCloseTo(0, 4);
		}
		expect(data.indices!.length).toBeGreaterThan(0);
		expect(Math.max(...data.indices!)).toBeLessThan(data.positions!.length / 3);
		expect([...data.uvs!].every((value) => value >= -1e-6 && value <= 1 + 1e-6)).toBe(true);
		expect(countFaults(data, inside)).toBe(0);
	});
});

test("a back side is the shape seen from inside", () => {
	for (const { build, inside = () => Vector3.Zero() } of [shapes.box!, shapes.sphere!, shapes.capsule!, shapes.cylinder!, shapes.torus!]) {
		const data = build(1);
		// Each triangle adds at most one fault, so this count means that none passes as an outer
		// side.
		expect(countFaults(data, inside)).toBe(data.indices!.length / 3);
	}
});

test("the normals of a torus knot agree with its faces and point away from the tube", () => {
	const data = CreateTorusKnotVertexData({ radius: 100, tube: 10, radialSegments: 64, tubularSegments: 16 });
	// Goes back from a vertex along its normal by the tube's radius of 10, which ends on the curve
	// if the normal is right.
	const center = (vertex: number) =>
		Vector3.FromArray(data.positions!, vertex * 3).subtract(Vector3.FromArray(data.normals!, vertex * 3).scale(10));
	// All vertices of one ring lie around one point of the curve.
	expect(Vector3.Distance(center(0), center(5))).toBeLessThan(0.01);
	let turned = 0;
	for (let at = 0; at < data.indices!.length; at += 3) {
		const [a, b, c] = [0, 1, 2].map((corner) => Vector3.FromArray(data.positions!, data.indices![at + corner]! * 3));
		const front = a!.subtract(b!).cross(c!.subtract(b!));
		turned += front.dot(Vector3.FromArray(data.normals!, data.indices![at]! * 3)) > 0 ? 0 : 1;
	}
	expect(turned).toBe(0);
});

describe("a ground from a height map", () => {
	// Two by two pixels: black, red / green, white; the green one is transparent.
	const heightMap = {
		buffer: new Uint8Array([0, 0, 0, 255, 255, 0, 0, 255, 0, 255, 0, 0, 255, 255, 255, 255]),
		bufferWidth: 2,
		bufferHeight: 2,
	};
	// Without `subdivisions` the ground has one cell, so its four vertices match the four pixels
	// and searching the indices 0 to 3 is enough.
	const heights = (options: object) => {
		const data = CreateGroundFromHeightMapVertexData({ width: 10, height: 10, minHeight: 10, maxHeight: 40, ...heightMap, ...options });
		const at = (x: number, z: number) => {
			const vertex = [0, 1, 2, 3].find((index) => data.positions![index * 3] === x && data.positions![index * 3 + 2] === z)!;
			return data.positions![vertex * 3 + 1];
		};
		// The image's top lies at +z, its left at -x.
		return [at(-5, 5), at(5, 5), at(-5, -5), at(5, -5)];
	};

	test("lies between the lowest and the highest height, as the channels weigh", () => {
		// With equal weights, red alone is a third of white: 10 + 30 * 255 / 765 = 20. The default
		// alpha limit of 0 lets the transparent green pixel count as well.
		expect(heights({})).toEqual([10, 20, 20, 40]);
		expect(heights({ colorFilter: new Color3(1, 0, 0) })).toEqual([10, 40, 10, 40]);
		expect(heights({ alphaFilter: 100 })).toEqual([10, 20, 10, 40]);
	});
});
