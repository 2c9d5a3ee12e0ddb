/*
 * Pins down the conventions that the maths classes share: which way positive angles turn, in which
 * order rotations and matrices combine, and where pixels are counted from. Several tests convert a
 * value and convert it back, then compare orientations or whole matrices instead of single angles,
 * since different numbers can describe the same turn. The colour and vector tests at the end also
 * fix how objects store their channels and coordinates.
 */
import { describe, expect, test } from "vitest";
import { Color3, Color4, Matrix, Quaternion, Vector2, Vector3, Viewport } from "./index.ts";

const quarter = Math.PI / 2;

/**
 * Sines and cosines leave residues such as 6e-17 where 0 is expected. Nine digits accept
 * differences below 5e-10.
 */
function expectNear(actual: Vector3, x: number, y: number, z: number) {
	for (const [index, value] of [x, y, z].entries()) {
		expect(actual.asArray()[index]).toBeCloseTo(value, 9);
	}
}

describe("rotations", () => {
	// A positive x angle tips forward (+z) down, and a positive y angle turns it towards +x. These
	// signs are a convention that callers depend on.
	test.each([
		{ angles: [quarter, 0, 0], forward: [0, -1, 0] },
		{ angles: [0, quarter, 0], forward: [1, 0, 0] },
		{ angles: [0, -quarter, 0], forward: [-1, 0, 0] },
		{ angles: [0, Math.PI, 0], forward: [0, 0, -1] },
	])("$angles brings forward to $forward", ({ angles, forward }) => {
		const matrix = Vector3.FromArray(angles).toQuaternion().toRotationMatrix();
		expectNear(Vector3.TransformDirection(Vector3.Forward(), matrix), forward[0]!, forward[1]!, forward[2]!);
	});

	test("a positive angle about an axis rotates v towards axis × v", () => {
		const axis = new Vector3(1, 2, 3).normalize();
		const v = new Vector3(3, -1, 0.5);
		// For a tiny angle, the change of v is nearly angle · (axis × v), so its dot product with
		// axis × v is positive. With the opposite handedness it would be negative.
		const turned = Vector3.TransformDirection(v, Quaternion.RotationAxis(axis, 1e-6).toRotationMatrix());
		expect(turned.subtract(v).dot(axis.cross(v))).toBeGreaterThan(0);
	});

	test.each([
		[0.3, 1.2, -2],
		[quarter, 0.7, 0.4],
		[-quarter, -2, 1],
		[3, 0, 0],
	])("angles (%f, %f, %f) give the same orientation after a round trip", (x, y, z) => {
		const before = Quaternion.FromEulerAngles(x, y, z);
		const after = before.toEulerAngles().toQuaternion();
		// A quaternion and its negative are the same orientation, so the dot product may be 1 or
		// -1. The angles themselves may differ: a pitch of 3 returns as about 0.14 with yaw and
		// roll turned by half a circle.
		expect(Math.abs(before.dot(after))).toBeCloseTo(1, 9);
	});

	test("a quaternion with the few digits of a file, straight up or down, has the same angles", () => {
		for (const heading of [0.3, 1.5, 2.5, -2]) {
			const exact = Quaternion.FromEulerAngles(Math.PI / 2, heading, 0);
			// Rounding to six decimals leaves a length slightly off 1, which matters most where
			// the horizontal part of forward should vanish.
			const { x, y, z, w } = Quaternion.FromArray(exact.asArray().map((value) => Number(value.toFixed(6))))
				.toEulerAngles()
				.toQuaternion();
			expect(Math.abs(exact.dot(new Quaternion(x, y, z, w)))).toBeCloseTo(1, 5);
		}
	});

	test("yaw, pitch and roll follow each other in that order", () => {
		const all = Quaternion.FromEulerAngles(0.4, 0.9, -0.3);
		const turns = [new Vector3(0, 0.9, 0), new Vector3(0.4, 0, 0), new Vector3(0, 0, -0.3)].map((angles) => angles.toQuaternion());
		// The right factor applies first, so about fixed axes the roll comes first. That equals
		// yaw, pitch and roll about axes that turn along.
		expect(all.equalsWithEpsilon(turns[0]!.multiply(turns[1]!).multiply(turns[2]!), 1e-12)).toBe(true);
	});
});

describe("matrices", () => {
	// One negative factor mirrors the transform, and the determinant is the product of the
	// scalings: 2 · 3 · -4 = -24.
	const transform = Matrix.Compose(new Vector3(2, 3, -4), Quaternion.FromEulerAngles(0.3, 0.5, 0.7), new Vector3(5, 6, 7));

	test("the translation stands in the last row, and the left factor applies first", () => {
		expect(Matrix.Translation(1, 2, 3).asArray().slice(12)).toEqual([1, 2, 3, 1]);
		// Scaling first gives 1 · 2 + 10 = 12; the other order would give (1 + 10) · 2 = 22.
		const point = Vector3.TransformPoint(new Vector3(1, 0, 0), Matrix.Scaling(2, 2, 2).multiply(Matrix.Translation(10, 0, 0)));
		expectNear(point, 12, 0, 0);
	});

	test("a mirrored placement comes apart and together again", () => {
		const [scaling, rotation, position] = [new Vector3(), new Quaternion(), new Vector3()];
		expect(transform.decompose(scaling, rotation, position)).toBe(true);
		expect(Matrix.Compose(scaling, rotation, position).equalsWithEpsilon(transform, 1e-9)).toBe(true);
		expect(transform.determinant()).toBeCloseTo(-24, 9);
		expect(transform.multiply(transform.inverse()).equalsWithEpsilon(new Matrix(), 1e-9)).toBe(true);
	});

	test.each([
		[0, 3, 2],
		[2, 0, 3],
		[2, 3, 0],
	])("what is flat on one axis (%i, %i, %i) still shows its turn", (x, y, z) => {
		const flat = Matrix.Compose(new Vector3(x, y, z), Quaternion.FromEulerAngles(0.3, 0.5, 0.7), Vector3.Zero());
		const rotation = new Quaternion();
		// The row of length 0 is rebuilt as the cross product of the other two, which is enough to
		// recover all three angles.
		expect(flat.decompose(undefined, rotation)).toBe(true);
		expectNear(rotation.toEulerAngles(), 0.3, 0.5, 0.7);
	});

	test("scalings of 0 on two axes hide the rotation, and say so", () => {
		const rotation = new Quaternion();
		// Only the x row has a direction left, so any turn about x would fit. The target is then
		// set to the identity.
		expect(Matrix.Scaling(1, 0, 0).decompose(undefined, rotation)).toBe(false);
		expect(rotation.asArray()).toEqual([0, 0, 0, 1]);
	});
});

test("a point projects to pixels from the top left corner, and back", () => {
	const view = Matrix.LookAt(new Vector3(0, 0, -10), Vector3.Zero(), Vector3.Up());
	const projection = Matrix.Perspective(quarter, 2, 1, 100);
	const both = view.multiply(projection);
	const viewport = new Viewport(0, 0, 1, 1).toPixels(200, 100);
	// The camera looks straight at the origin, so it lands in the middle of 200 × 100 pixels.
	// Multiplying by (1, 1, 0) drops the depth, which isn't compared here.
	expectNear(Vector3.Project(Vector3.Zero(), new Matrix(), both, viewport).multiply(new Vector3(1, 1, 0)), 100, 50, 0);

	const point = new Vector3(2, 3, 4);
	const screen = Vector3.Project(point, new Matrix(), both, viewport);
	expect(screen.x).toBeGreaterThan(100);
	// y grows upwards in the world but downwards in pixels, so a point above the centre has a y
	// below 50.
	expect(screen.y).toBeLessThan(50);
	expect(screen.z).toBeGreaterThan(0);
	expect(screen.z).toBeLessThan(1);
	expectNear(Vector3.Unproject(screen, 200, 100, new Matrix(), view, projection), 2, 3, 4);
});

describe("colours", () => {
	test("go to and from text", () => {
		expect(Color3.FromHexString("#ff8000").toHexString()).toBe("#ff8000");
		expect(Color4.FromHexString("#ff800080").toHexString()).toBe("#ff800080");
		expect(() => Color3.FromHexString("red")).toThrow('"red" is not a colour');
	});

	test("work through channels that an editor has redefined", () => {
		const shared = [0.1, 0.2, 0.3];
		const color = new Color3();
		for (const [index, channel] of ["r", "g", "b"].entries()) {
			// Replaces the plain fields by accessors to `shared`. Methods that kept their own copy
			// of the channels would miss these values.
			Object.defineProperty(color, channel, {
				enumerable: true,
				get: () => shared[index],
				set: (value: number) => {
					shared[index] = value;
				},
			});
		}
		expect(color.clone().asArray()).toEqual([0.1, 0.2, 0.3]);
		color.copyFrom(new Color3(4, 5, 6));
		expect(shared).toEqual([4, 5, 6]);
	});
});

test("only vectors of three numbers have a z", () => {
	// `in` also looks at the prototype, so even an inherited getter called z would fail here,
	// while `Object.keys` lists only the object's own enumerable fields, in order of creation.
	expect("z" in new Vector2(1, 2)).toBe(false);
	expect(Object.keys(new Vector3())).toEqual(["x", "y", "z"]);
});
