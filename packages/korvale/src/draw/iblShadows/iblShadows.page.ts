// A box over a ground, under a sky that is bright on one side only.

import { CubeTexture, FreeCamera, IblShadowsRenderPipeline, MeshBuilder, PBRMaterial, Scene, Vector3 } from "../../index.ts";
import { openTestEngine, type TestEngine } from "../testEngine.page.ts";

const [width, height] = [64, 64];

function makeSky(scene: Scene): Promise<CubeTexture> {
	const canvas = document.createElement("canvas");
	[canvas.width, canvas.height] = [64, 32];
	const context = canvas.getContext("2d")!;
	context.fillStyle = "#111";
	context.fillRect(0, 0, 64, 32);
	// To the right of the camera, halfway up.
	context.fillStyle = "#fff";
	// The patch is centred on column 32 of 64 and row 8 of 32. A quarter of the way down a
	// panorama is 45 degrees above the horizon, so the box's shadow is about as long as the box is
	// high.
	context.fillRect(28, 5, 8, 6);
	return new Promise((resolve, reject) => {
		const texture = new CubeTexture(canvas.toDataURL(), scene, {
			onLoad: () => resolve(texture),
			onError: (message) => reject(new Error(message)),
		});
	});
}

let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	// A failed opening leaves the earlier engine in place and is only reported by the result.
	testEngine = opened ?? testEngine;
	return opened !== null;
}

/** Brightness of the ground at the left and at the right of the box, of 255, after each change. */
export async function castShadows() {
	const { engine, read } = testEngine;
	const scene = new Scene(engine);
	const camera = new FreeCamera("camera", new Vector3(0, 12, 0), scene);
	// Looks straight down, so that the ground on both sides of the box is in the picture.
	camera.rotation.x = Math.PI / 2;
	camera.minZ = 0.1;
	const white = new PBRMaterial("white", scene);
	Object.assign(white, { metallic: 0, roughness: 1 });
	const ground = MeshBuilder.CreateGround("ground", { width: 20, height: 20, subdivisions: 1 }, scene);
	const box = MeshBuilder.CreateBox("box", { size: 2 }, scene);
	box.position.y = 1;
	ground.material = box.material = white;
	// The sky must have loaded before the first measurement, or `plain` would lack its light.
	const sky = await makeSky(scene);
	scene.environmentTexture = sky;

	const measure = async () => {
		const pixels = await read(scene);
		// Mean of the red channel over 4 by 4 pixels, which is enough as the scene is grey:
		// `at(20)` reads columns 18 to 21 of rows 30 to 33.
		const at = (x: number) => {
			let sum = 0;
			for (let y = 30; y < 34; y++) {
				for (let column = x - 2; column < x + 2; column++) {
					sum += pixels[(y * width + column) * 4]!;
				}
			}
			return Math.round(sum / 16);
		};
		// Both places are 12 pixels from the middle column, 32, where the box stands.
		return { left: at(20), right: at(44) };
	};
	// Taken before the pipeline exists, as the measure for all the others.
	const plain = await measure();
	const pipeline = new IblShadowsRenderPipeline("shadows", scene, { shadowOpacity: 1 }, [camera]);
	pipeline.addShadowReceivingMaterial();
	pipeline.setShadowCasters([box]);
	const shaded = await measure();
	// Half a turn brings the bright patch to the other side, and the shadow with it.
	sky.rotationY = Math.PI;
	const turned = await measure();
	sky.rotationY = 0;
	// The ground ends at 10, so the box now stands beside it, from 11 to 13.
	box.position.x = 12;
	const moved = await measure();
	box.position.x = 0;
	box.setEnabled(false);
	const hidden = await measure();
	box.setEnabled(true);
	pipeline.shadowOpacity = 0.3;
	const faint = await measure();
	// Has the same view as the first camera but isn't given to the pipeline, so its picture should
	// show no shadows.
	const other = new FreeCamera("other", camera.position, scene);
	other.rotation.x = Math.PI / 2;
	other.minZ = 0.1;
	scene.activeCamera = other;
	const elsewhere = await measure();
	// Back to the pipeline's own camera, so that only `dispose` can account for the missing
	// shadow.
	scene.activeCamera = camera;
	pipeline.dispose();
	const off = await measure();
	// The engine is gone after this, so `open` must come before another call.
	engine.dispose();
	return { plain, shaded, turned, moved, hidden, faint, elsewhere, off };
}
