// Two engines on one page, as when a tab with a preview of its own opens beside the scene's view.

import { IblShadowsRenderPipeline, MeshBuilder, PBRMaterial, Scene, ShadowGenerator } from "../../index.ts";
import { addSun, room, sky } from "../imageTests/things.page.ts";
import { compareImages, openTestEngine, type TestEngine } from "../testEngine.page.ts";

const [width, height] = [96, 72];
let testEngines: TestEngine[] = [];

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = [await openTestEngine(webgpu, width, height), await openTestEngine(webgpu, width, height)];
	testEngines = opened.filter((testEngine) => testEngine !== null);
	return testEngines.length === opened.length;
}

/** All that a scene draws for its surfaces before it is drawn itself: both kinds of shadows, and what a transmissive material refracts. */
async function fill(scene: Scene): Promise<void> {
	const { ground, box } = room(scene);
	const white = new PBRMaterial("white", scene);
	const glass = new PBRMaterial("glass", scene);
	Object.assign(white, { metallic: 0, roughness: 1 });
	Object.assign(glass, { metallic: 0, roughness: 0.1 });
	glass.subSurface.isRefractionEnabled = true;
	ground.material = box.material = white;
	const pane = MeshBuilder.CreateBox("pane", { width: 1.5, height: 2, depth: 0.1 }, scene);
	pane.position.set(1.5, 1, 0);
	pane.material = glass;
	const sun = addSun(scene);
	sun.intensity = 0.5;
	new ShadowGenerator(256, sun).addShadowCaster(box);
	scene.environmentTexture = await sky(scene);
	const pipeline = new IblShadowsRenderPipeline("shadows", scene, { shadowOpacity: 1 }, [scene.activeCamera!]);
	pipeline.addShadowReceivingMaterial();
	pipeline.setShadowCasters([box]);
}

/** How much the image of a scene changes while another engine builds the shaders of such a scene, and how much both differ. */
export async function openBeside(): Promise<{ change: number; difference: number }> {
	const [first, second] = testEngines as [TestEngine, TestEngine]; // see `open`
	const [one, other] = [new Scene(first.engine), new Scene(second.engine)];
	await fill(one);
	const before = await first.read(one);
	const drawFrame = (scene: Scene) => {
		const engine = scene.getEngine();
		engine.beginFrame();
		scene.render();
		engine.endFrame();
	};
	drawFrame(other);
	await fill(other);
	let isReady = false;
	void other.whenReadyAsync().then(() => {
		isReady = true;
	});
	while (!isReady) {
		drawFrame(other);
		// Between its frames shaders are built, and then this was drawn last.
		one.activeCamera!.position.x += 1e-6;
		drawFrame(one);
		await new Promise((resolve) => requestAnimationFrame(resolve));
	}
	const [after, beside] = [await first.read(one), await second.read(other)];
	for (const { engine } of testEngines) {
		engine.dispose();
	}
	return { change: compareImages(before, after), difference: compareImages(before, beside) };
}
