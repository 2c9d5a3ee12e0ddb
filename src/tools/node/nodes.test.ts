import {
	Bone,
	type Mesh,
	MeshBuilder,
	NullEngine,
	PointLight,
	Quaternion,
	Scene,
	Skeleton,
	StandardMaterial,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { cloneNode } from "./clone.ts";
import { isNodeLocked, isNodeSerializable, setNodeSerializable } from "./metadata.ts";
import {
	applyNodeParentingConfiguration,
	applyTransformNodeParentingConfiguration,
	getNodeParentingConfiguration,
	isNodeFromStaticGroup,
} from "./parenting.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let scene: Scene;
const editor = { layout: { preview: {}, console: { warn: vi.fn() } } } as unknown as EditorWindow; // what cloning uses of it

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
		// Lights have a place, but neither turn nor size.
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

test("the clone of a character moves with its own joints", () => {
	const character = new TransformNode("Character", scene);
	const [joint, skin] = [new TransformNode("Joint", scene), MeshBuilder.CreateBox("Skin", {}, scene)];
	joint.parent = character;
	skin.parent = character;
	skin.skeleton = new Skeleton("Bones", "bones", scene);
	new Bone("Root", skin.skeleton).linkTransformNode(joint);

	const clone = cloneNode(editor, character)!;
	const [ownJoint, ownSkin] = clone.getChildren() as [TransformNode, Mesh]; // in the order of their sources
	ownJoint.position.x = 5;
	expect([skin, ownSkin].map(({ skeleton }) => skeleton!.bones[0]!.getAbsolutePosition().x)).toEqual([0, 5]);
});

test("a clone shares what it should and has the rest of its own", () => {
	const source = MeshBuilder.CreateBox("Box (Clone)", {}, scene);
	source.material = new StandardMaterial("Paint", scene);
	source.metadata = { customMetadata: { a: "b" } };
	source.skeleton = new Skeleton("Bones", "bones", scene);
	new Bone("Root", source.skeleton);
	const child = new TransformNode("Child", scene);
	child.parent = source;

	const clone = cloneNode(editor, source) as Mesh; // of a mesh
	expect(clone.name).toBe("Box (Clone)");
	expect(clone.getChildren().map((node) => node.name)).toEqual(["Child"]);
	expect(new Set([clone, source, ...clone.getChildren(), child].map((node) => node.id)).size).toBe(4);
	expect(clone.material).toBe(source.material);
	expect(clone.skeleton).not.toBe(source.skeleton);
	expect(clone.skeleton?.bones).toHaveLength(1);
	expect(clone.geometry).not.toBe(source.geometry);
	expect(clone.metadata).toEqual(source.metadata);
	expect(clone.metadata).not.toBe(source.metadata);

	const shared = cloneNode(editor, source, {
		cloneMaterial: true,
		shareGeometry: true,
		shareSkeleton: true,
		doNotCloneChildren: true,
	}) as Mesh;
	expect([shared.geometry === source.geometry, shared.skeleton === source.skeleton, shared.material === source.material]).toEqual([
		true,
		true,
		false,
	]);
	expect(shared.getChildren()).toEqual([]);
	expect(cloneNode(editor, {})).toBeNull();
});
