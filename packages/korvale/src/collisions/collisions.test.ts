/*
 * Moves a box of size 50 through small scenes and checks where its centre comes to rest. Each test
 * builds its own room, so switches set in one don't reach another. The expected numbers follow
 * from one rule: the centre stops half a box, 25, before the face that it meets.
 */
import { expect, test } from "vitest";
import { Mesh, MeshBuilder, NullEngine, Scene, TransformNode, Vector3 } from "../index.ts";

function makeRoom() {
	const scene = new Scene(new NullEngine());
	const hero = MeshBuilder.CreateBox("hero", { size: 50 }, scene);
	const group = new TransformNode("group", scene);
	group.scaling.set(2, 2, 2);
	const wall = MeshBuilder.CreateBox("wall", { width: 10, height: 100, depth: 500 }, scene);
	wall.parent = group;
	wall.position.x = 50; // its front face stands at 90
	wall.checkCollisions = true;
	return { scene, hero, wall };
}

test("a mover stops at a wall, slides along it, and isn't let through however far it wants to go", () => {
	const { hero, wall } = makeRoom();
	hero.moveWithCollisions(new Vector3(40, 0, 0));
	expect(hero.position.x).toBeCloseTo(40, 3);
	hero.moveWithCollisions(new Vector3(5000, 0, 100));
	// 90 - 25 = 65. Only the part of the move that points into the wall is lost, so z still gets
	// its full 100.
	expect(hero.position.x).toBeCloseTo(65, 0);
	expect(hero.position.z).toBeCloseTo(100, 0);
	wall.checkCollisions = false;
	hero.moveWithCollisions(new Vector3(100, 0, 0));
	expect(hero.position.x).toBeCloseTo(165, 0);
});

test("in a corner both walls hold, and what hangs below the mover doesn't", () => {
	const { scene, hero } = makeRoom();
	const floor = MeshBuilder.CreateGround("floor", { width: 2000, height: 2000 }, scene);
	floor.position.y = -30;
	floor.checkCollisions = true;
	const hat = MeshBuilder.CreateBox("hat", { size: 20 }, scene);
	hat.parent = hero;
	// The hat sits inside the mover and has its switch on, so it would push the hero about if
	// descendants weren't left out.
	hat.checkCollisions = true;
	hero.moveWithCollisions(new Vector3(300, -300, 0));
	expect(hero.position.x).toBeCloseTo(65, 0);
	// The floor at -30 plus half a box gives -5, while the wall still holds x at 65.
	expect(hero.position.y).toBeCloseTo(-5, 0);
});

test("an instance is a wall as its source is, until its own switch is set", () => {
	const { hero, wall } = makeRoom();
	const copy = wall.createInstance("copy");
	copy.position.x = 300;
	const go = () => {
		// Starts beyond the source wall, which spans 90 to 110, so that only the copy is in the
		// way.
		hero.position.set(200, 0, 0);
		hero.moveWithCollisions(new Vector3(400, 0, 0));
		return Math.round(hero.position.x);
	};
	// The copy isn't scaled by the group: its face is at 300 - 5 = 295, and 295 - 25 = 270.
	expect(go()).toBe(270);
	copy.checkCollisions = false;
	expect(go()).toBe(600);
	wall.checkCollisions = false;
	copy.checkCollisions = true;
	expect([go(), copy.clone("another").checkCollisions]).toEqual([270, true]);
});

test("a level of detail is no wall of its own", () => {
	const { scene, hero, wall } = makeRoom();
	wall.addLODLevel(100, MeshBuilder.CreateBox("level", { size: 100 }, scene));
	hero.position.x = -300;
	wall.getLODLevels()[0]!.mesh!.checkCollisions = true;
	hero.moveWithCollisions(new Vector3(300, 0, 0));
	// The level spans -50 to 50 around the origin, so as an obstacle it would stop the hero near
	// -75.
	expect(hero.position.x).toBeCloseTo(0, 0);
});

test("a shape that collides in place of its mesh only counts while that collides", () => {
	const { hero, wall } = makeRoom();
	const shape = wall.clone("shape", wall)!;
	shape.metadata = { isCollisionMesh: true };
	shape.position.set(10, 0, 0);
	const go = () => {
		hero.position.set(0, 0, 0);
		hero.moveWithCollisions(new Vector3(400, 0, 0));
		return Math.round(hero.position.x);
	};
	// The group doubles the shape's offset of 10, so its face is at 110 instead of 90, and 110 -
	// 25 = 85.
	expect(go()).toBe(85);
	// The shape's own switch stays on; its parent's decides.
	wall.checkCollisions = false;
	expect(go()).toBe(400);
});

test("the root of a figure without geometry is as large as what hangs below it", () => {
	const { scene, hero } = makeRoom();
	const root = new Mesh("root", scene);
	hero.parent = root;
	root.moveWithCollisions(new Vector3(400, 0, 0));
	// Sized by itself, the empty root would come almost up to the face at 90.
	expect(root.position.x).toBeCloseTo(65, 0);
});
