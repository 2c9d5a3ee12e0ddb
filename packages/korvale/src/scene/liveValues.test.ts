/*
 * Checks that a number written straight into a node or camera changes what the next frame
 * computes. A table pairs a factory with the property paths to try, and each path becomes a test
 * of its own. The test renders a new object, raises the number, renders again and compares the two
 * matrices. All objects share one scene, so the camera is chosen anew before each frame.
 */
import { describe, expect, test } from "vitest";
import { ArcRotateCamera, type Camera, FreeCamera } from "../cameras/index.ts";
import { NullEngine } from "../engine/nullEngine.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import { MeshBuilder } from "../meshes/index.ts";
import { GetPropertyByPath, SetPropertyByPath } from "../misc/propertyPath.ts";
import { Scene } from "./scene.ts";
import { TransformNode } from "./transformNode.ts";

// Callers write one number and call nothing; the next frame must be made of it.

const scene = new Scene(new NullEngine());
const observer = new FreeCamera("observer", Vector3.Zero(), scene);
const transform = [
	"position.x",
	"position.y",
	"position.z",
	"rotation.x",
	"rotation.y",
	"rotation.z",
	"scaling.x",
	"scaling.y",
	"scaling.z",
];
const camera = ["position.x", "position.y", "position.z", "fov", "minZ", "maxZ", "viewport.width", "viewport.height"];

const cases: [name: string, make: () => object, paths: string[]][] = [
	["TransformNode", () => new TransformNode("node", scene), transform],
	["Mesh", () => MeshBuilder.CreateBox("box", {}, scene), transform],
	["InstancedMesh", () => MeshBuilder.CreateBox("box", {}, scene).createInstance("instance"), transform],
	[
		"a node with a quaternion",
		() => Object.assign(new TransformNode("node", scene), { rotationQuaternion: new Quaternion(0.5, 0.5, 0.5, 0.5) }),
		["rotationQuaternion.x", "rotationQuaternion.y", "rotationQuaternion.z", "rotationQuaternion.w"],
	],
	[
		"FreeCamera",
		() => new FreeCamera("camera", new Vector3(1, 2, 3), scene),
		[...camera, "rotation.x", "rotation.y", "rotation.z", "target.x", "target.y", "mode"],
	],
	[
		"ArcRotateCamera",
		() => new ArcRotateCamera("camera", 1, 1, 10, Vector3.Zero(), scene),
		[...camera, "alpha", "beta", "radius", "target.x", "target.y", "target.z"],
	],
	[
		"an orthographic camera",
		() =>
			Object.assign(new FreeCamera("camera", Vector3.Zero(), scene), {
				mode: 1,
				orthoLeft: -1,
				orthoRight: 1,
				orthoBottom: -1,
				orthoTop: 1,
			}),
		["orthoLeft", "orthoRight", "orthoBottom", "orthoTop"],
	],
];

function look(object: object): number[] {
	// Without this, the scene's matrix could be that of a camera from an earlier case.
	scene.activeCamera = "fov" in object ? (object as Camera) : observer;
	scene.render();
	// `worldMatrix` instead of `getWorldMatrix`, which would look for changes itself and so hide a
	// frame that missed them.
	return "fov" in object ? scene.getTransformMatrix().asArray() : (object as TransformNode).worldMatrix.asArray();
}

describe.each(cases)("%s", (_name, make, paths) => {
	test.each(paths)("%s", (path) => {
		const object = make();
		const before = look(object);
		// The first look has already stored a matrix, so a write that goes unnoticed would give
		// the same numbers again. A scaling goes from 1 to 1.25.
		SetPropertyByPath(object, path, (GetPropertyByPath(object, path) as number) + 0.25);
		expect(look(object)).not.toEqual(before);
	});
});
