/*
 * Checks that typing an old angle back restores the node's stored quaternion exactly.
 */
import { NullEngine, Quaternion, Scene, TransformNode, type Vector3 } from "korvale";
import { expect, test } from "vitest";
import { getAngles } from "./euler-angles.ts";

test("a node that is turned back has the very quaternion that it had", () => {
	const node = new TransformNode("crane", new Scene(new NullEngine()));
	node.rotationQuaternion = new Quaternion(-0.0636, -0.9156, 0.3728, 0.1364);
	const rotation = getAngles(node).rotation as Vector3;
	const before = rotation.z;
	rotation.z = 1;
	expect(node.rotationQuaternion.toEulerAngles().z).toBeCloseTo(1);
	rotation.z = before;
	// The numbers are rounded, so their length isn't quite 1; a quaternion recomputed from the
	// angles would differ slightly.
	expect(node.rotationQuaternion.asArray()).toEqual([-0.0636, -0.9156, 0.3728, 0.1364]);
});
