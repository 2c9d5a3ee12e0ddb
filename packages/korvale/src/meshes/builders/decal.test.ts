/*
 * Cuts decals out of boxes and grounds through `MeshBuilder` and checks where they lie in the
 * world, how the texture sits on them and which mesh they follow. `corners` reduces a decal to its
 * texture corners, so the expectations don't depend on how the source is split into triangles.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { NullEngine } from "../../engine/nullEngine.ts";
import { Vector3 } from "../../maths/vector3.ts";
import { Scene } from "../../scene/scene.ts";
import type { Mesh } from "../mesh.ts";
import { MeshBuilder } from "./meshBuilder.ts";

let scene: Scene;
beforeEach(() => {
	scene = new Scene(new NullEngine());
});

/** World position → texture coordinates of the decal's corners. */
function corners(decal: Mesh): Record<string, string> {
	const [positions, uvs] = [decal.getVerticesData("position")!, decal.getVerticesData("uv")!];
	const found: Record<string, string> = {};
	for (let vertex = 0; vertex * 3 < positions.length; vertex++) {
		const world = Vector3.TransformPoint(Vector3.FromArray(positions, vertex * 3), decal.getWorldMatrix());
		const position = world.asArray().map((value) => Math.round(value * 100) / 100 + 0);
		const uv = [uvs[vertex * 2]!, uvs[vertex * 2 + 1]!].map((value) => Math.round(value * 100) / 100 + 0);
		// Cutting also leaves vertices along the source's triangle edges; only those with both
		// coordinates at 0 or 1 are corners of the box. Vertices at the same place share one key.
		if (uv.every((value) => value === 0 || value === 1)) {
			found[position.join(" ")] = uv.join(" ");
		}
	}
	return found;
}

describe("a decal", () => {
	const front = { position: new Vector3(10, 5, -20), normal: new Vector3(0, 0, -1), size: new Vector3(8, 4, 10) };

	test("is cut out of the source and has the texture upright across the box", () => {
		const wall = MeshBuilder.CreateBox("wall", { size: 1 }, scene);
		// The uneven scaling makes local and world units differ, while the decal's box is given in
		// world units.
		wall.scaling.set(100, 100, 40);
		const decal = MeshBuilder.CreateDecal("decal", wall, front);
		expect(decal.parent).toBe(wall);
		// Width 8 and height 4 about (10, 5) reach from 6 to 14 and from 3 to 7.
		expect(corners(decal)).toEqual({ "6 3 -20": "0 0", "14 3 -20": "1 0", "14 7 -20": "1 1", "6 7 -20": "0 1" });
		expect(decal.getVerticesData("normal")!.slice(0, 3)).toEqual(new Float32Array([0, 0, -1]));

		const turned = MeshBuilder.CreateDecal("decal", wall, { ...front, angle: Math.PI / 2 });
		// A quarter turn swaps the two: x now runs from 8 to 12 and y from 1 to 9.
		expect(Object.keys(corners(turned)).sort()).toEqual(["12 1 -20", "12 9 -20", "8 1 -20", "8 9 -20"]);
	});

	test("follows an instance in local mode and stands alone otherwise", () => {
		const wall = MeshBuilder.CreateBox("wall", { width: 100, height: 100, depth: 40 }, scene);
		const instance = wall.createInstance("instance");
		instance.position.x = 500;
		const position = new Vector3(510, 5, -20);
		const [local, free] = [true, false].map((localMode) => MeshBuilder.CreateDecal("decal", instance, { ...front, position, localMode }));
		// Both modes give the same place at first; they differ only once the instance moves.
		expect(corners(local!)).toEqual(corners(free!));
		instance.position.y = 1000;
		expect(local!.getAbsolutePosition().y).toBe(1000);
		expect(free!.parent).toBeNull();
	});

	test("lies on the ground also without a normal, and leaves out what faces away", () => {
		const ground = MeshBuilder.CreateGround("ground", { width: 100, height: 100, subdivisions: 50 }, scene);
		const options = { position: Vector3.Zero(), size: new Vector3(6, 6, 6) };
		expect(Object.keys(corners(MeshBuilder.CreateDecal("decal", ground, options)))).toHaveLength(4);
		// The ground faces up, so for a box that looks against a downward normal it counts as
		// facing away.
		const below = { ...options, normal: new Vector3(0, -1, 0) };
		expect(MeshBuilder.CreateDecal("decal", ground, below).getTotalVertices()).toBe(0);
		expect(MeshBuilder.CreateDecal("decal", ground, { ...below, cullBackFaces: false }).getTotalVertices()).toBeGreaterThan(0);
	});

	test("whose box covers nothing is an empty mesh", () => {
		const ground = MeshBuilder.CreateGround("ground", { width: 10, height: 10 }, scene);
		const decal = MeshBuilder.CreateDecal("decal", ground, { ...front, position: new Vector3(0, 500, 0) });
		expect(decal.getTotalVertices()).toBe(0);
		expect(() => decal.dispose()).not.toThrow();
	});
});
