/*
 * Tests that a write to the object from getShape builds a mesh's geometry anew, and that
 * everything tied to it follows: meshes that share the geometry, colliders, decals and undo. The
 * tests have one scene and one undo history in common, so each makes its own meshes and takes back
 * just the edits it has recorded.
 */
import { type Mesh, MeshBuilder, type PlainRecord, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../../../tests/support/scene-editor.ts";
import { cloneNode } from "../../../../../kinds/clone.ts";
import { CollisionMesh } from "../../../../../kinds/mesh/collision-mesh.ts";
import { followNewShapes } from "../../../../../kinds/mesh/new-shapes.ts";
import { addMeshCommands } from "../../../../../kinds/mesh/primitives.ts";
import { createDecalMesh, setDecalRecord } from "../../../../../tools/mesh/decal.ts";
import { undo } from "../../../../../tools/undoredo.ts";
import { toast } from "../../../../../ui/toaster.tsx";
import { readValue, recordEdit, writeValue } from "../../../../fields/value.ts";
import { getShape } from "./shapes.ts";

vi.mock("desktop-shell/page", () => import("../../../../../../tests/support/file-shell.ts"));

const { editor, scene } = createSceneEditor();
/**
 * Rounded extents along x, y and z; the place of a mesh cancels out in the subtraction.
 */
const sizeOf = (mesh: Mesh) => {
	const { minimum, maximum } = mesh.getBoundingInfo().boundingBox;
	return maximum.subtract(minimum).asArray().map(Math.round);
};

test("a changed value builds the shape anew for all that share it, in their places", () => {
	const box = addMeshCommands.find(({ id }) => id === "add-box-mesh")!.make(editor);
	const clone = box.clone("clone")!;
	const instance = box.createInstance("instance");
	// Moved before the edit, to show that the rebuild leaves the clone where it is.
	clone.position.x = 300;
	getShape(box, "Box")!["width"] = 250;
	expect([box, clone, instance].map((mesh) => sizeOf(mesh as Mesh))).toEqual([
		[250, 100, 100],
		[250, 100, 100],
		[250, 100, 100],
	]);
	expect([clone.position.x, getShape(box, "Sphere")]).toEqual([300, null]);
});

test("clones with one geometry have the same values, so that an edit of one takes none of another back", () => {
	const box = addMeshCommands.find(({ id }) => id === "add-box-mesh")!.make(editor) as Mesh;
	box.metadata!["price"] = 5;
	const clone = cloneNode(editor, box, { shareGeometry: true })!;
	const own = cloneNode(editor, box)!;
	// Goes the way of a field: the former value is read before the write, since recordEdit needs
	// both for undo.
	const resize = (mesh: Mesh, property: string, value: number) => {
		const edited = { object: getShape(mesh, "Box")!, property };
		const before = readValue(edited);
		writeValue(edited, value);
		recordEdit(edited, before, value);
	};
	clone.metadata!["price"] = 7;
	resize(box, "height", 250);
	resize(clone, "width", 50);
	const read = () => [box, clone, own].map((mesh) => [...sizeOf(mesh), mesh.metadata!["width"], mesh.metadata!["height"]]);
	// The clone's edit must build on the box's height of 250. With values of its own, it would
	// still have 100 there and would reset the shared geometry to that height. The third mesh has
	// its own geometry and stays at 100.
	expect(read()).toEqual([
		[50, 250, 100, 50, 250],
		[50, 250, 100, 50, 250],
		[100, 100, 100, 100, 100],
	]);
	undo();
	undo();
	expect(read()).toEqual(Array(3).fill([100, 100, 100, 100, 100]));
	// Set on the clone alone, and not part of the shape, so neither the sharing nor the undo
	// touches it.
	expect(clone.metadata!["price"]).toBe(7);
});

test("colliders and decals follow the new shape of their mesh, and its undo", async () => {
	const box = addMeshCommands.find(({ id }) => id === "add-box-mesh")!.make(editor) as Mesh;
	const instance = box.createInstance("instance");
	const collider = new CollisionMesh("collider", scene, box);
	await collider.setType("cube", box);
	const own = collider.instances[0]!;
	const position = new Vector3(0, 50, 0);
	const decal = createDecalMesh(instance, { position, normal: Vector3.Up(), size: new Vector3(20, 20, 200) });
	const record = { angle: 0, sizeX: 20, sizeY: 20, sizeZ: 200, meshId: instance.id, position: position.asArray(), normal: [0, 1, 0] };
	setDecalRecord(decal, record, instance);
	const { id } = decal.geometry!;
	const read = () => {
		// Colliders and decals don't change during the write itself, so they are brought up to
		// date before anything is read.
		followNewShapes();
		return [collider.scaling.y, own.scaling.y, Math.round(decal.getBoundingInfo().boundingBox.maximum.y), decal.geometry!.id];
	};
	const edited = { object: getShape(box, "Box")!, property: "height" };
	writeValue(edited, 150);
	recordEdit(edited, 100, 150);
	// A box 150 high around its origin has its top at 75, where the decal now lies. The decal's
	// depth of 200 still reaches that face from 50. The same geometry id shows that the decal was
	// updated in place.
	expect(read()).toEqual([150, 150, 75, id]);
	undo();
	expect(read()).toEqual([100, 100, 50, id]);
	expect([collider.instances, own.isDisposed()]).toEqual([[own], false]);
});

test("a shape too large to build stays as it was, and says so", () => {
	const warn = vi.spyOn(toast, "warning");
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 10, segments: 8 }, scene);
	ball.metadata = { type: "Sphere", diameter: 10, segments: 8 } satisfies PlainRecord;
	const count = ball.getTotalVertices();
	// The write itself doesn't throw: the build fails, the mesh keeps its vertices and the stored
	// value goes back to 8, so that both still agree.
	getShape(ball, "Sphere")!["segments"] = 100_000;
	expect([ball.getTotalVertices(), ball.metadata["segments"]]).toEqual([count, 8]);
	expect(warn).toHaveBeenCalledWith(expect.stringContaining('"ball" keeps its shape'), expect.anything());
});
