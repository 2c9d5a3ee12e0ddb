/*
 * Merges the posters of a long street with replaceDecals and checks that no vertex is lost, that
 * no two meshes share a geometry id, and that merging respects the number of lamps a material
 * takes.
 */
import { type Mesh, MeshBuilder, NullEngine, PBRMaterial, PointLight, Scene, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { replaceDecals } from "./merged-decals.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

/** A hundred walls along a street, each with a poster and a lamp. Gives how many meshes are left of the posters. */
function mergePosters(range: number): Mesh[] {
	const scene = new Scene(new NullEngine());
	const paper = new PBRMaterial("paper", scene);
	paper.maxSimultaneousLights = 8;
	for (let index = 0; index < 100; index++) {
		const poster = MeshBuilder.CreatePlane(`${index}`, { size: 10 }, scene);
		Object.assign(poster, { material: paper, metadata: { decal: {}, isStaticGroup: true } });
		// As 37 and 100 have no common factor, each place is taken once, but out of order: 0,
		// 37000, 74000, 11000. Posters made one after the other are thus no neighbours.
		poster.position.z = ((index * 37) % 100) * 1000;
		new PointLight("lamp", new Vector3(0, 100, index * 1000), scene).range = range;
	}
	replaceDecals(scene);
	// A plane has 4 vertices, and there are 100.
	expect(scene.getTotalVertices()).toBe(400);
	expect(new Set(scene.meshes.map(({ geometry }) => geometry!.id)).size).toBe(scene.meshes.length);
	return scene.meshes as Mesh[];
}

test("merged decals are in reach of no more lamps than their material takes, if single ones aren't either", () => {
	const merged = mergePosters(1500);
	expect(merged.length).toBeLessThan(30);
	for (const mesh of merged) {
		expect(mesh.getScene().lights.filter((lamp) => lamp.reaches(mesh)).length).toBeLessThanOrEqual(8);
	}
	// Here every single poster is in reach of all 100 lamps, far more than 8, so keeping them
	// apart would gain nothing.
	expect(mergePosters(Number.MAX_VALUE)).toHaveLength(1);
});
