/*
 * Draws small lit scenes with a 64 × 64 test engine and compares images or instance counts to tell
 * what the shadow maps drew, and when. The exported functions open their own scenes, but share one
 * engine and one instance counter, so their frames must not interleave: each is awaited before the
 * next begins.
 */
import { FreeCamera, type Mesh, MeshBuilder, PointLight, Scene, ShadowGenerator, Vector3 } from "../../index.ts";
import { compareImages, countDrawn, openTestEngine } from "../testEngine.page.ts";

const { engine, read } = (await openTestEngine(false, 64, 64))!; // WebGL is offered everywhere

const drawn = countDrawn();

/** How many instances a frame draws. */
async function count(scene: Scene): Promise<number> {
	// Reset first, so that instances of earlier frames don't count.
	drawn.instances = 0;
	await read(scene);
	return drawn.instances;
}

function openScene(): { scene: Scene; camera: FreeCamera; generator: ShadowGenerator } {
	const scene = new Scene(engine);
	const camera = new FreeCamera("camera", new Vector3(0, 10, -1), scene);
	camera.setTarget(Vector3.Zero());
	MeshBuilder.CreateGround("ground", { width: 100, height: 100 }, scene).receiveShadows = true;
	const lamp = new PointLight("lamp", new Vector3(0, 4, 0), scene);
	// The lamp hangs at 4, so it reaches the ground up to √(36 − 16) ≈ 4.5 from the centre.
	lamp.range = 6;
	return { scene, camera, generator: new ShadowGenerator(64, lamp) };
}

/** A row of trees, and a lamp between the first two. Gives what its shadow maps draw, and whether other trees would change them. */
export async function drawForest(treeCount: number): Promise<{ drawn: number; difference: number }> {
	const { scene, generator } = openScene();
	const first = MeshBuilder.CreateSphere("tree", { diameter: 1, segments: 60 }, scene);
	const trees: Mesh[] = [first];
	for (let index = 1; index < treeCount; index++) {
		trees.push(first.createInstance(`${index}`) as unknown as Mesh); // casts shadows as any mesh
	}
	for (const [index, tree] of trees.entries()) {
		tree.position.set(index * 3 - 1.5, 1, 0);
		generator.addShadowCaster(tree);
	}
	await read(scene);
	scene.shadowsEnabled = false;
	const without = await count(scene);
	// While shadows were off, the light's `LightShadow` was dropped. The next frame makes a new
	// one and draws all its maps.
	scene.shadowsEnabled = true;
	const casters = (await count(scene)) - without;
	const image = await read(scene);
	// The third tree, at x = 4.5, is 5.4 from the lamp; the fourth, at 7.5, is 8.1 away and beyond
	// its range of 6. So three casters should give the same image.
	generator.getShadowMap()!.renderList = trees.slice(0, 3);
	return { drawn: casters, difference: compareImages(image, await read(scene)) };
}

/** How a game that begins far from a ball differs near it from one that begins there, if its lamp draws its shadow maps only once. */
export async function comeNear(): Promise<number> {
	const images = [];
	for (const height of [10, 20]) {
		const { scene, camera, generator } = openScene();
		const ball = MeshBuilder.CreateSphere("ball", { diameter: 1 }, scene);
		ball.position.set(1, 1, 0);
		// The ball is about 9 from a camera at height 10 and 19 from one at 20, so only the second
		// begins with the box. Both end at 10, where just a shadow kept from the first frame can
		// differ.
		ball.addLODLevel(15, MeshBuilder.CreateBox("far", { size: 2 }, scene));
		generator.addShadowCaster(ball);
		generator.getShadowMap()!.refreshRate = 0;
		camera.position.y = height;
		await read(scene);
		camera.position.y = 10;
		images.push(await read(scene));
	}
	return compareImages(images[0]!, images[1]!);
}

/** Draws one frame after the other. Gives for which of them shadow maps were drawn, too. */
export async function changeLevels(): Promise<Record<string, boolean>> {
	let now = 1000;
	// Time stands still except for what `draw` adds, so no case has to wait.
	performance.now = () => now;
	const { scene, camera, generator } = openScene();
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 1 }, scene);
	const far = MeshBuilder.CreateBox("far", { size: 1 }, scene);
	ball.position.y = 1;
	ball.addLODLevel(15, far).addLODLevel(30, null);
	generator.addShadowCaster(ball);
	const car = MeshBuilder.CreateBox("car", { size: 1 }, scene);
	car.position.set(30, 1, 0);
	generator.addShadowCaster(car);
	MeshBuilder.CreateBox("sky that comes with the camera", { size: 1000 }, scene).infiniteDistance = true;
	const other = new FreeCamera("other", new Vector3(0, 20, -1), scene);
	other.setTarget(Vector3.Zero());
	await read(scene);
	const seen = await count(scene);
	const draw = async (milliseconds: number, height: number, from = camera) => {
		now += milliseconds;
		scene.activeCamera = from;
		from.position.y = height;
		return (await count(scene)) > seen;
	};
	// Entries are evaluated in order, and each starts from the maps and the time that the one
	// before left: reordering them can change the answers.
	const results = {
		"another level": await draw(1000, 20),
		"back at once": await draw(10, 10),
		"nothing, a little later": await draw(300, 10),
		"nothing, much later": await draw(1000, 10),
		"too far away": await draw(10, 40),
		"the other camera": await draw(1000, 20, other),
		"the first camera": await draw(1000, 10),
		"the other camera again": await draw(1000, 20, other),
		"the first camera again": await draw(1000, 10),
	};
	car.position.x++;
	const isFarCarDrawn = await draw(10, 10);
	car.position.x = 2;
	const isNearCarDrawn = await draw(10, 10);
	// The maps still show the car at x = 2, so they must be drawn once more although it ends out
	// of reach.
	car.position.x = 30;
	const isLeavingCarDrawn = await draw(10, 10);
	return { ...results, "a car out of reach": isFarCarDrawn, "one that comes": isNearCarDrawn, "one that leaves": isLeavingCarDrawn };
}
