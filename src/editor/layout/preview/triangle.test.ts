import { Ray, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { isTriangleFacingCamera } from "./triangle.ts";

test("only faces that look at the camera count", () => {
	const corners = [new Vector3(0, 0, 0), new Vector3(0, 1, 0), new Vector3(1, 0, 0)] as const;
	const ahead = new Ray(new Vector3(0, 0, -5), new Vector3(0, 0, 1));
	const back = new Ray(new Vector3(0, 0, 5), new Vector3(0, 0, -1));
	const along = new Ray(Vector3.Zero(), new Vector3(1, 0, 0));
	expect([ahead, back, along].map((ray) => isTriangleFacingCamera(...corners, ray)).filter(Boolean)).toHaveLength(1);
	expect(isTriangleFacingCamera(...corners, along)).toBe(false);
});
