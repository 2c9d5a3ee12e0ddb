/*
 * Moves boxes step by step past their neighbours and checks where Magnetism leaves them. The
 * expected numbers come from the snapping radius, 0.15 of the dragged box's diagonal here, and
 * from the unsnapped position that is kept between steps.
 */
import { FreeCamera, Mesh, MeshBuilder, NullEngine, Quaternion, Scene, TransformNode, UtilityLayer, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { computeMagnetismAnchors } from "./anchors.ts";
import { Magnetism } from "./magnetism.ts";

vi.mock("desktop-shell/page", () => import("../../../../../../tests/support/file-shell.ts"));

let scene: Scene;
let magnetism: Magnetism;
let layer: UtilityLayer;

// A new scene for each test, or boxes left from an earlier one would attract, too.
beforeEach(() => {
	scene = new Scene(new NullEngine());
	scene.activeCamera = new FreeCamera("camera", new Vector3(0, 0, -10), scene);
	layer = new UtilityLayer(scene);
	magnetism = new Magnetism(layer);
});

function box(name: string, x: number, size = 10): Mesh {
	const mesh = MeshBuilder.CreateBox(name, { size }, scene);
	mesh.position.x = x;
	return mesh;
}

/** The drag moves the mesh on, from wherever it was put. */
function drag(mesh: Mesh, ...steps: number[]): number[] {
	return steps.map((step) => {
		mesh.position.x += step;
		magnetism.apply(mesh);
		// Rounded to thousandths, so that sums of fractions compare exactly.
		return Math.round(mesh.position.x * 1000) / 1000;
	});
}

const marker = () => layer.utilityLayerScene.getMeshByName("gizmoMagnetismMarker");

// A box of 10 has a diagonal of 17.32, and 0.15 of it is 2.6. At 14 the gap is 4; at 12 it is 2,
// so the box goes to 10. Unsnapped it is then at 12.5, still near enough, and at last at 17.5,
// which is free.
test("faces meet, and the mesh comes loose under the pointer", () => {
	box("wall", 0);
	const moved = box("moved", 20);
	// 2.6 units is how near they must come.
	expect(drag(moved, -6, -2, 0.5, 5)).toEqual([14, 10, 10, 17.5]);
	expect(marker()!.isEnabled()).toBe(false);
	drag(moved, -7);
	expect(marker()!.isEnabled()).toBe(true);
	magnetism.reset();
	expect([moved.position.x, marker()!.isEnabled()]).toEqual([10, false]);
});

// The parts reach from 13 to 33 while the group is at 100. At 96 the gap to the wall is 4, beyond
// the radius of 3.67; at 94 it is 2, and the group goes to 92.
test("a group snaps by the box around all below it", () => {
	box("wall", 0);
	const group = new TransformNode("group", scene);
	group.position.x = 100;
	for (const x of [18, 28]) {
		box("part", x).setParent(group);
	}
	expect(drag(group as Mesh, -4, -2, 0.5, 12)).toEqual([96, 92, 92, 106.5]);
	// With nothing below it there is no box to measure, and the group just follows the drag.
	expect(drag(new TransformNode("empty", scene) as Mesh, 1)).toEqual([1]);
});

// The nearest faces are 0.7 apart and the middles 1.2. Going by the faces would leave the box at
// 0.5.
test("middles meet, although edges are nearer", () => {
	box("smaller", 0, 9);
	expect(drag(box("moved", 1.2), 0)).toEqual([0]);
});

// The offset is found in the world but added to a local position, so the parent's rotation and
// scale must be undone. At twice its size, the child is as large as the wall.
test("a child of a turned and scaled parent meets its neighbour exactly", () => {
	const parent = new TransformNode("parent", scene);
	parent.rotation.set(0.4, 1, -0.3);
	parent.scaling.set(2, 2, 2);
	const wall = box("wall", 0);
	wall.rotationQuaternion = Quaternion.FromEulerAngles(0.4, 1, -0.3);
	const child = box("child", 0, 5);
	child.parent = parent;
	child.position.set(5.1, 0.1, 0.2);
	magnetism.apply(child);
	const [anchors, targets] = [child, wall].map(computeMagnetismAnchors) as [Vector3[], Vector3[]];
	expect(Math.min(...anchors.flatMap((anchor) => targets.map((target) => Vector3.Distance(anchor, target))))).toBeLessThan(1e-9);
});

// The boxes at 0 leave a gap of 0.5 after the step, so one that attracted would pull the moved box
// to 10. The level counts as part of the far box, which is out of reach.
test("hidden, empty and related meshes attract nothing", () => {
	const moved = box("moved", 11);
	const others = [box("hidden", 0), box("off", 0), box("child", 0), box("level", 0), new Mesh("empty", scene)];
	others[0]!.isVisible = false;
	others[1]!.setEnabled(false);
	others[2]!.setParent(moved);
	box("far", 500).addLODLevel(10, others[3]!);
	expect(drag(moved, -0.5)).toEqual([10.5]);
});
