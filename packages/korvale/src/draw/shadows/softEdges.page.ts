import {
	CascadedShadowGenerator,
	DirectionalLight,
	FreeCamera,
	MeshBuilder,
	PointLight,
	Scene,
	ShadowGenerator,
	SpotLight,
	Vector3,
} from "../../index.ts";
import { openTestEngine } from "../testEngine.page.ts";

const size = 128;

/** The shadow of a sphere that is small among all that casts shadows: its darkest spot, and how far single pixels stand out. */
export async function drawSphereShadow(): Promise<{ darkest: number; roughest: number }> {
	const { engine, read } = (await openTestEngine(false, size, size))!; // WebGL is offered everywhere
	const scene = new Scene(engine);
	const camera = new FreeCamera("camera", new Vector3(3, 5, 0), scene);
	camera.setTarget(new Vector3(3, 0, 0.001));
	MeshBuilder.CreateGround("ground", { width: 100, height: 100, subdivisions: 1 }, scene).receiveShadows = true;
	const sun = new DirectionalLight("sun", new Vector3(1, -1, 0), scene);
	const generator = new ShadowGenerator(2048, sun);
	generator.useContactHardeningShadow = true;
	for (const [x, y] of [
		[-25, 3],
		[0, 3],
		[25, 40],
	] as const) {
		const sphere = MeshBuilder.CreateSphere("ball", { diameter: 1.5 }, scene);
		sphere.position.set(x, y, 0);
		generator.addShadowCaster(sphere);
	}
	const pixels = await read(scene);
	engine.dispose();

	const at = (x: number, y: number) => pixels[(y * size + x) * 4]!;
	let [darkest, roughest] = [255, 0];
	for (let y = 1; y < size - 1; y++) {
		for (let x = 1; x < size - 1; x++) {
			const around = (at(x - 1, y) + at(x + 1, y) + at(x, y - 1) + at(x, y + 1)) / 4;
			darkest = Math.min(darkest, at(x, y));
			roughest = Math.max(roughest, Math.abs(at(x, y) - around));
		}
	}
	return { darkest, roughest };
}

/** A floor under a roof, from near to far: the brightest spot of it. */
export async function drawShadowInCascades(): Promise<number> {
	const { engine, read } = (await openTestEngine(false, size, size))!; // WebGL is offered everywhere
	const scene = new Scene(engine);
	new FreeCamera("camera", new Vector3(0, 3, -45), scene);
	MeshBuilder.CreateGround("floor", { width: 100, height: 100, subdivisions: 1 }, scene).receiveShadows = true;
	const roof = MeshBuilder.CreateBox("roof", { width: 200, height: 1, depth: 200 }, scene);
	roof.position.y = 10;
	new CascadedShadowGenerator(512, new DirectionalLight("sun", new Vector3(-1, -0.4, 0), scene)).addShadowCaster(roof);
	const pixels = await read(scene);
	engine.dispose();
	const floor = pixels.subarray(80 * size * 4); // below the horizon
	return Math.max(...floor.filter((_, index) => index % 4 === 0));
}

/** A floor right under a light whose map looks at it aslant: how much darker than without shadows it is where it is darkest. */
export async function drawFloorUnder(kind: "spot" | "point", side: number): Promise<number> {
	const { engine, read } = (await openTestEngine(false, size, size))!; // WebGL is offered everywhere
	const scene = new Scene(engine);
	const camera = new FreeCamera("camera", new Vector3(0, 300, -300), scene);
	camera.setTarget(Vector3.Zero());
	const floor = MeshBuilder.CreateGround("floor", { width: side, height: side, subdivisions: 1 }, scene);
	floor.receiveShadows = true;
	const position = new Vector3(0, 250, 0);
	const light =
		kind === "spot" ? new SpotLight("lamp", position, new Vector3(-1, -2, -1), 1.6, 1, scene) : new PointLight("lamp", position, scene);
	if (kind === "point") {
		floor.rotation.x = 0.7;
	}
	const generator = new ShadowGenerator(256, light);
	generator.usePercentageCloserFiltering = true;
	generator.addShadowCaster(floor);
	const shadowed = await read(scene);
	generator.darkness = 1;
	const plain = await read(scene);
	engine.dispose();
	return Math.max(...shadowed.map((value, index) => plain[index]! - value));
}
