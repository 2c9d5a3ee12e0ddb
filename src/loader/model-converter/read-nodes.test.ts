/*
 * Checks that readNodes removes rounding noise from a node's matrix, so that decomposing it gives
 * exact values.
 */
import { Matrix, Quaternion, Vector3 } from "korvale/maths";
import { expect, test } from "vitest";
import { readNodes } from "./read-nodes.ts";

test("a quarter turn that was computed with seven digits reads 90 degrees, and its scaling 100", () => {
	const noise = 1.6292068494294654e-5;
	// The rows have a length of 100, so anything below 0.0001 becomes zero, which includes this
	// noise.
	const transformation = [100, 0, 0, 0, 0, -noise, 100, 0, 0, -100, -noise, 0, 0, 0, 0, 1];
	const { nodes } = readNodes({ rootnode: { name: "wall", transformation } });
	const [scaling, rotation] = [new Vector3(), new Quaternion()];
	Matrix.FromArray(nodes[0]!.matrix).decompose(scaling, rotation);
	expect(scaling.asArray()).toEqual([100, 100, 100]);
	const angles = rotation.toEulerAngles().asArray();
	// Adding 0 turns -0 into 0, which toEqual tells apart.
	expect(angles.map((angle) => Number(((angle * 180) / Math.PI).toPrecision(12)) + 0)).toEqual([90, 0, 0]);
});
