import { MeshBuilder, NullEngine, PointLight, Quaternion, Scene, TransformNode, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { isNodeLocked, isNodeSerializable, setNodeSerializable } from "./metadata.ts";
import {
	applyNodeParentingConfiguration,
	applyTransformNodeParentingConfiguration,
	getNodeParentingConfiguration,
	isNodeFromStaticGroup,
} from "./parenting.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let scene: Scene;

beforeEach(() => {
	scene = new Scene(new NullEngine());
});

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
	const [from, to, temporary] = ["From", "To", "Temporary"].map((name) => new TransformNode(name, scene)) as [
		TransformNode,
		TransformNode,
		TransformNode,
	];
	from.position.set(5, 0, 0);
	from.rotation.y = 1;
	to.position.set(-3, 2, 0);
	to.rotation.x = 0.5;
	to.scaling.set(2, 2, 2);
	const turned = MeshBuilder.CreateBox("Turned", {}, scene);
	turned.rotationQuaternion = Quaternion.FromEulerAngles(0.1, 0.2, 0.3);
	const lamp = new PointLight("Lamp", new Vector3(1, 2, 3), scene);
	for (const node of [turned, lamp]) {
		node.parent = from;
		const world = node.getWorldMatrix().asArray();
		const before = getNodeParentingConfiguration(node);
		applyTransformNodeParentingConfiguration(node, to, temporary);
		expect(node.parent).toBe(to);
		// Lights have a position, but neither rotation nor scale.
		const seen = node === turned ? [0, 16] : [12, 15];
		expectNear(
			node
				.getWorldMatrix()
				.asArray()
				.slice(...seen),
			world.slice(...seen),
		);
		applyNodeParentingConfiguration(node, before);
		expectNear(node.getWorldMatrix().asArray(), world);
		applyTransformNodeParentingConfiguration(node, scene, temporary);
		expect(node.parent).toBeNull();
	}
	from.metadata = { isStaticGroup: true };
	to.parent = from;
	turned.parent = to;
	expect([isNodeFromStaticGroup(turned), isNodeFromStaticGroup(lamp)]).toEqual([true, false]);
});
