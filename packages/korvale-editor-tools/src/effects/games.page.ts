// A page that knows the engine and this package alone, as a game's does.

import {
	Color4,
	DefaultRenderingPipeline,
	FreeCamera,
	type ImageProcessing,
	MeshBuilder,
	PointLight,
	Scene,
	SceneSerializer,
	Vector3,
} from "korvale";
import { compareImages, openTestEngine } from "../../../korvale/src/draw/testEngine.page.ts";
import {
	ensureVolumetricLightConfiguration,
	getDefaultRenderingPipeline,
	getVolumetricLightingRenderingPipeline,
	loadScene,
	VolumetricLightingRenderingPipeline,
} from "../index.ts";
import { effectKinds, findEffect, keepRenderingPipelinesOrdered, serializeEffect } from "./index.ts";

/** How much a scene with effects differs in a game from the view in which they were set, and from the plain one. */
export async function compareWithGame(): Promise<{ plain: number; game: number; isShared: boolean }> {
	const { engine, read } = (await openTestEngine(false, 64, 48))!; // WebGL is offered everywhere
	const scene = new Scene(engine);
	scene.clearColor = new Color4(0.4, 0.6, 0.3, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -4), scene);
	camera.minZ = 0.1;
	MeshBuilder.CreateBox("box", { size: 1 }, scene);
	// Drawn before any effect exists, so that the test can tell that the effects show at all.
	const plain = await read(scene);

	const pipeline = new DefaultRenderingPipeline("DefaultRenderingPipeline", true, scene, [camera]);
	const processing = pipeline.imageProcessing as ImageProcessing; // on from the start
	processing.vignetteEnabled = processing.colorCurvesEnabled = processing.toneMappingEnabled = true;
	processing.exposure = 1.4;
	processing.colorCurves!.globalSaturation = -60;
	pipeline.bloomEnabled = pipeline.chromaticAberrationEnabled = pipeline.sharpenEnabled = true;
	const lamp = new PointLight("lamp", new Vector3(0, 1, 0), scene);
	ensureVolumetricLightConfiguration(lamp).volumeIntensity = 3;
	const volumetric = new VolumetricLightingRenderingPipeline("air", scene, camera);
	// The default pipeline was created first, but the defined order puts volumetric lighting
	// (index 2) before it (index 6). The observer added here sorts them just before the next
	// render, which the following read brings about.
	keepRenderingPipelinesOrdered(scene);
	const edited = await read(scene);

	const record = await SceneSerializer.SerializeAsync(scene);
	// For a kind that the camera lacks, the && keeps serializeEffect from being called, and the
	// falsy value makes buildCameraEffects skip the entry.
	const entries = effectKinds.map((kind) => [kind.key, findEffect(kind, camera) && serializeEffect(kind, findEffect(kind, camera)!)]);
	// Volumetric lighting isn't among effectKinds, so its configuration goes beside the camera
	// entries instead of into one.
	record.metadata = {
		rendering: [{ cameraId: camera.id, ...Object.fromEntries(entries) }],
		volumetricLightingRenderingPipelineConfiguration: volumetric.serializeConfiguration(),
	};
	const url = URL.createObjectURL(new Blob([JSON.stringify(record)]));
	const game = new Scene(engine);
	// An object URL has its id after the last slash. Cutting there gives a root and a file name
	// that together make the same URL again.
	await loadScene(url.slice(0, url.lastIndexOf("/") + 1), url.slice(url.lastIndexOf("/") + 1), game);
	const played = await read(game);
	// For isShared, the getters must return the very objects on the game's camera, volumetric
	// lighting at 0 and the default pipeline at 1; equal copies would fail.
	const result = {
		plain: compareImages(plain, edited),
		game: compareImages(edited, played),
		isShared: [getVolumetricLightingRenderingPipeline(), getDefaultRenderingPipeline()].every(
			(effect, index) => effect === game.activeCamera!.postProcesses[index],
		),
	};
	engine.dispose();
	return result;
}
