/*
 * Checks on a null engine, which draws nothing, that flags in the metadata read as they were set,
 * and that nodes of five kinds keep their world transform when they change parents. The long test
 * carries each node from a turned parent to a turned and scaled one, goes back to the saved
 * configuration twice, and then takes the node out of any parent. What the loop leaves behind is
 * used by the check of static groups at its end.
 */
import {
	ArcRotateCamera,
	FreeCamera,
	MeshBuilder,
	type Node,
	NullEngine,
	PointLight,
	Quaternion,
	Scene,
	SpotLight,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { rotateByEulerAngles } from "../../editor/timeline/animated-value.ts";
import { isLight } from "../guards/nodes.ts";
import { isNodeLocked, isNodeSerializable, setNodeSerializable } from "./metadata.ts";
import { carry } from "./parent-space.ts";
import { applyNodeParentingConfiguration, getNodeParentingConfiguration, isNodeFromStaticGroup } from "./parenting.ts";

// Vitest runs this before the imports, so modules that import the shell get the test module.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let scene: Scene;

beforeEach(() => {
	scene = new Scene(new NullEngine());
});

/**
 * Matrix products leave rounding errors, so numbers that differ by less than 0.000005 count as
 * equal.
 */
function expectNear(values: number[], expected: number[]) {
	for (const [at, value] of values.entries()) {
		expect(value).toBeCloseTo(expected[at]!, 5);
	}
}

test("flags read as they were set, and asking for one leaves a record", () => {
	const node = new TransformNode("Node", scene);
	expect(isNodeLocked(node)).toBe(false);
	expect(node.metadata).toEqual({});
	setNodeSerializable(node, false);
	expect([node.metadata, isNodeSerializable(node)]).toEqual([{ doNotSerialize: true }, false]);
});

test("a node keeps its place in the world under a new parent, and goes back", () => {
	const [from, to] = [new TransformNode("From", scene), new TransformNode("To", scene)];
	from.position.set(5, 0, 0);
	from.rotation.y = 1;
	to.position.set(-3, 2, 0);
	to.rotation.x = 0.5;
	to.scaling.set(2, 2, 2);
	const turned = MeshBuilder.CreateBox("Turned", {}, scene);
	turned.rotationQuaternion = Quaternion.FromEulerAngles(0.1, 0.2, 0.3);
	const lamp = new PointLight("Lamp", new Vector3(1, 2, 3), scene);
	const spot = new SpotLight("Spot", new Vector3(1, 2, 3), new Vector3(0, -2, 1), 1, 1, scene);
	const free = new FreeCamera("Free", new Vector3(1, 2, 3), scene);
	const orbit = new ArcRotateCamera("Orbit", 1, 1, 5, new Vector3(1, 0, 2), scene);
	// Needs a parent, as `direction` is relative to it. Nodes without a direction use the up axis.
	// The result is normalized because `to` doubles lengths.
	const aimOf = (node: Node) =>
		Vector3.TransformDirection((node as SpotLight).direction ?? Vector3.Up(), node.parent!.getWorldMatrix())
			.normalize()
			.asArray();
	for (const node of [turned, lamp, spot, free, orbit]) {
		node.parent = from;
		const world = node.getWorldMatrix().asArray();
		const aim = aimOf(node);
		const before = getNodeParentingConfiguration(node);
		carry(node, to);
		expect(node.parent).toBe(to);
		if (node === spot) {
			expectNear(aimOf(node), aim);
		}
		// Lights have a position, but neither rotation nor scale. An orbiting camera can't tilt its horizon.
		const seen = isLight(node) ? [12, 15] : node === orbit ? [8, 15] : [0, 16];
		// Of the 16 numbers, those from 12 on hold the position and those from 8 on also the
		// forward axis.
		expectNear(
			node
				.getWorldMatrix()
				.asArray()
				.slice(...seen),
			world.slice(...seen),
		);
		applyNodeParentingConfiguration(node, before);
		expectNear(node.getWorldMatrix().asArray(), world);
		expectNear(aimOf(node), aim);
		rotateByEulerAngles(node, "rotation.y");
		// The same configuration is applied again, so its first use must not have changed it.
		applyNodeParentingConfiguration(node, before);
		expectNear(node.getWorldMatrix().asArray(), world);
		carry(node, null);
		expect(node.parent).toBeNull();
	}
	// Only `from` has the mark, two levels above `turned`. The lamp has had no parent since the
	// loop.
	from.metadata = { isStaticGroup: true };
	to.parent = from;
	turned.parent = to;
	expect([isNodeFromStaticGroup(turned), isNodeFromStaticGroup(lamp)]).toEqual([true, false]);
});
