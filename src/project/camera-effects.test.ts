import type { Camera, PlainRecord } from "korvale";
import { effectKinds, normalizeVolumetricLightingConfiguration, serializeEffect } from "korvale-editor-tools";
import { expect, test, vi } from "vitest";
import {
	compare,
	createScene,
	openScene,
	readFolder,
	startWithSceneFolder,
	trouble,
	writeFolder,
} from "../../tests/support/scene-folder.ts";
import { serializeVolumetricLighting } from "../tools/rendering/volumetric-lighting.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

startWithSceneFolder();

/** A folder in which two cameras have every effect. */
async function writeEffects(change: (config: PlainRecord) => void = () => {}) {
	const { saved, scene } = await createScene();
	const records = (camera: Camera) =>
		Object.fromEntries(effectKinds.map((kind) => [kind.key, serializeEffect(kind, kind.make(scene, camera, { meshId: "sphere" }))]));
	const config = JSON.parse(saved["config.json"]!);
	for (const entry of config.rendering.slice(0, 2)) {
		Object.assign(entry, records(scene.getCameraById(entry.cameraId)!));
	}
	config.volumetricLightingRenderingPipelineConfiguration = { ...normalizeVolumetricLightingConfiguration({}), intensity: 3 };
	change(config);
	const folder = { ...saved, "config.json": JSON.stringify(config, null, 4) };
	await writeFolder(folder);
	return { folder, config, plain: saved };
}

test("two cameras with every effect are loaded and saved byte for byte, and another scene has none", async () => {
	const { folder, plain } = await writeEffects();
	const { scene, save, lines } = await openScene();
	expect(trouble(lines)).toEqual([]);
	expect(scene.cameras.filter(({ postProcesses }) => postProcesses.length === effectKinds.length + 1)).toHaveLength(2);
	expect(await save()).toBe(true);
	expect(compare(folder, await readFolder())).toEqual([]);

	await writeFolder(plain);
	const other = await openScene();
	expect(other.scene.cameras.flatMap(({ postProcesses }) => postProcesses)).toEqual([]);
	expect(serializeVolumetricLighting(other.scene)).toBeNull();
});

test("a damaged record costs only itself, says so, and stays in the file", async () => {
	const { folder, config } = await writeEffects((config) => {
		config.rendering[0].vlsPostProcess.decay = "slow";
		config.rendering[1].vlsPostProcess.meshId = "gone";
		config.volumetricLightingRenderingPipelineConfiguration.steps = "many";
	});
	const { scene, save, lines } = await openScene();
	expect(trouble(lines).join("\n")).toMatch(/decay[\s\S]*volumetric lighting: wrong values for steps/);
	expect(scene.getCameraById(config.rendering[0].cameraId)!.postProcesses).toHaveLength(effectKinds.length);
	expect(serializeVolumetricLighting(scene)).toMatchObject({ intensity: 3, steps: 24 });
	expect(await save()).toBe(true);
	const saved = JSON.parse((await readFolder())["config.json"]!);
	expect(saved.rendering[0]).toEqual(JSON.parse(folder["config.json"]!).rendering[0]);
	expect(saved.volumetricLightingRenderingPipelineConfiguration.steps).toBe("many");
});
