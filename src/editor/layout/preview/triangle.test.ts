/*
 * Checks `isTriangleSeen` with one triangle and three rays, first on a mesh without a material and
 * then on one whose material draws back faces.
 */
import { MeshBuilder, NullEngine, Ray, Scene, StandardMaterial, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { isTriangleSeen } from "./triangle.ts";

test("faces that look away only count where they are drawn, too", () => {
	const scene = new Scene(new NullEngine());
	const mesh = MeshBuilder.CreatePlane("wall", {}, scene);
	// In this order the corners give the normal (0, 0, 1), so its dot product with the ray is 1
	// for `ahead`, -1 for `back` and 0 for `along`.
	const corners = [new Vector3(0, 0, 0), new Vector3(0, 1, 0), new Vector3(1, 0, 0)] as const;
	const ahead = new Ray(new Vector3(0, 0, -5), new Vector3(0, 0, 1));
	const back = new Ray(new Vector3(0, 0, 5), new Vector3(0, 0, -1));
	const along = new Ray(Vector3.Zero(), new Vector3(1, 0, 0));
	expect([ahead, back, along].map((ray) => isTriangleSeen(...corners, ray, mesh)).filter(Boolean)).toHaveLength(1);
	expect(isTriangleSeen(...corners, along, mesh)).toBe(false);
	mesh.material = new StandardMaterial("paper", scene);
	mesh.material.backFaceCulling = false;
	expect([ahead, back, along].map((ray) => isTriangleSeen(...corners, ray, mesh))).toEqual([true, true, false]);
});
