// A wall with a material from the marketplace, under one light from above and from before it.

import { DirectionalLight, FreeCamera, Material, MeshBuilder, type PlainRecord, Scene, Vector3 } from "korvale";
import { openTestEngine } from "../../packages/korvale/src/draw/testEngine.page.ts";

const size = 48;
const stage = (await openTestEngine(false, size, size))!; // WebGL is offered everywhere

/** Mean red, green and blue of the image, and its brightest value. What lies behind the wall is blue. */
export async function look(record: PlainRecord): Promise<{ mean: number[]; brightest: number }> {
	const scene = new Scene(stage.engine);
	scene.clearColor.set(0, 0, 1, 1);
	new FreeCamera("camera", new Vector3(0, 0, -3), scene).setTarget(Vector3.Zero());
	new DirectionalLight("lamp", new Vector3(0, -0.3, 1).normalize(), scene).intensity = 1;
	MeshBuilder.CreatePlane("wall", { size: 6 }, scene).material = Material.Parse(record, scene, "");
	await scene.whenReadyAsync();
	const pixels = await stage.read(scene);
	scene.dispose();
	const mean = [0, 1, 2].map((part) => pixels.reduce((sum, value, at) => (at % 4 === part ? sum + value : sum), 0) / size ** 2);
	return { mean, brightest: pixels.reduce((most, value, at) => (at % 4 < 2 ? Math.max(most, value) : most), 0) };
}
