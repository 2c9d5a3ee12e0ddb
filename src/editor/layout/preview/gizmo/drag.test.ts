/*
 * Drags without a gizmo: each test creates a TransformDrag, changes the object directly as a gizmo
 * would, and takes the values before and after from finish(). Writing them back with writeValue
 * stands for undo and redo. The objects cover different ways of storing a value: orbiting cameras,
 * plain nodes, lights with a direction, and nodes that have a quaternion or angles.
 */
import { ArcRotateCamera, DirectionalLight, NullEngine, Quaternion, Scene, TransformNode, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { rotateByEulerAngles } from "../../../timeline/animated-value.ts";
import { TransformDrag, writeValue } from "./drag.ts";

// The camera's position is read as an Orbit instead of a vector. Comparing the serialized states
// exactly shows that nothing is lost by converting a position back to angles.
test.each([0.3, 1.9])("undo and redo of a dragged orbiting camera bring back its angles to the last digit: %d", (alpha) => {
	const camera = new ArcRotateCamera("eye", alpha, 1, 300, Vector3.Zero(), new Scene(new NullEngine()));
	const states = [camera.serialize()];
	const drag = new TransformDrag(camera, "position");
	for (let step = 0; step < 9; step++) {
		camera.position.x += 7.3;
		camera.getWorldMatrix();
	}
	const { before, after } = drag.finish()!;
	states.push(camera.serialize());
	// Nine steps of 7.3 make 65.7. This proves that the camera has really moved, or else the exact
	// comparisons below would mean little.
	expect(states[1]!.position[0]).toBeCloseTo(states[0]!.position[0] + 9 * 7.3);
	writeValue(camera, "position", before);
	expect(camera.serialize()).toEqual(states[0]);
	writeValue(camera, "position", after);
	expect(camera.serialize()).toEqual(states[1]);
});

test("a drag that has moved nothing is no step", () => {
	const scene = new Scene(new NullEngine());
	for (const object of [new TransformNode("group", scene), new ArcRotateCamera("eye", 1, 1, 300, Vector3.Zero(), scene)]) {
		const drag = new TransformDrag(object, "position");
		// Nothing is used up by finish(), which reads the object anew, so the same drag can be
		// finished again after the move.
		expect(drag.finish()).toBeNull();
		object.position.x += 5;
		expect(drag.finish()).not.toBeNull();
	}
});

test("a light is turned by its direction, and undo aims it as before", () => {
	// It has neither a quaternion nor angles to store a rotation, so the direction is read and
	// written instead.
	const sun = new DirectionalLight("sun", new Vector3(-1, -2, -1), new Scene(new NullEngine()));
	const drag = new TransformDrag(sun, "rotation");
	// Changes the vector in place; the value before survives because it was cloned.
	sun.direction.set(0, -1, 0);
	const { before, after } = drag.finish()!;
	writeValue(sun, "rotation", before);
	expect(sun.direction.asArray()).toEqual([-1, -2, -1]);
	writeValue(sun, "rotation", after);
	expect(sun.direction.asArray()).toEqual([0, -1, 0]);
});

test("undo turns an imported part back that an agent has given angles since", () => {
	const part = new TransformNode("part", new Scene(new NullEngine()));
	part.rotationQuaternion = Quaternion.Identity();
	const drag = new TransformDrag(part, "rotation");
	part.rotationQuaternion = Quaternion.FromEulerAngles(0, 1, 0);
	const { before, after } = drag.finish()!;
	// The drag has recorded quaternions, but from here the node is rotated by angles. Writing must
	// therefore go by how the node stores its rotation now.
	rotateByEulerAngles(part, "rotation.y");
	writeValue(part, "rotation", before);
	expect(part.rotation.y).toBeCloseTo(0);
	writeValue(part, "rotation", after);
	expect(part.rotation.y).toBeCloseTo(1);
});
