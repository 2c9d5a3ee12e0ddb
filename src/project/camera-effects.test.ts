/*
 * Takes camera effects through saving and loading a scene folder, and compares the rendering
 * entries of config.json, or the whole folder, before and after. The cases are a full set of
 * effects on two cameras, entries that hold nothing but a camera's id, and a record with a value
 * of the wrong type. The tests change the fog density where they need a save that writes the
 * settings again.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type Camera, ColorGradingTexture, type PlainRecord, type Scene } from "korvale";
import { effectKinds } from "korvale-editor-tools";
import { expect, test, vi } from "vitest";
import { compare, createScene, openScene, readFolder, scenePath, startWithOpenProject, trouble } from "../../tests/support/scene-folder.ts";
import { onConsoleLineObservable } from "../tools/console-lines.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

startWithOpenProject();

const configPath = () => join(scenePath(), "config.json");
const readConfig = async (): Promise<PlainRecord> => JSON.parse(await readFile(configPath(), "utf8"));
const writeConfig = (config: PlainRecord) => writeFile(configPath(), JSON.stringify(config, null, 4));

/** Every effect on a camera, with all stages on and values of their own. */
function addEveryEffect(scene: Scene, camera: Camera, shift: number) {
	for (const kind of effectKinds) {
		const effect = kind.make(scene, camera, null);
		const change = (values: Record<string, unknown>) => {
			for (const [name, value] of Object.entries(values)) {
				if (name.endsWith("Enabled")) {
					values[name] = true;
				} else if (typeof value === "number" && name !== "samples") {
					// Added to the value that is there, so a default of 1 with a shift of 0.25
					// becomes 1.25. The sample count keeps its value.
					values[name] = value + shift;
				} else if (value && typeof value === "object" && Object.getPrototypeOf(value) !== Object.prototype && !("uniqueId" in value)) {
					// Goes down into nested settings objects, but not into plain records or
					// anything that carries a uniqueId.
					change(value as Record<string, unknown>);
				}
			}
		};
		change(effect as unknown as Record<string, unknown>);
		// Set after the walk above, so the shift doesn't touch the texture's own numbers.
		if ("imageProcessing" in effect) {
			const table = new ColorGradingTexture("assets/warm.3dl", scene);
			Object.assign(effect.imageProcessing as object, { colorGradingTexture: table });
		}
	}
}

test("every effect on two cameras is loaded and saved, byte for byte", async () => {
	await createScene();
	const first = await openScene();
	const cameras = [first.scene.activeCamera!, first.scene.getCameraById("camera-1")!];
	for (const [index, camera] of cameras.entries()) {
		// The shifts are 0.25 and 1.25, so settings that landed on the wrong camera would show up
		// as a difference.
		addEveryEffect(first.scene, camera, 0.25 + index);
	}
	expect(await first.save()).toBe(true);
	const saved = await readFolder();
	const entries: PlainRecord[] = (await readConfig()).rendering;
	// Cameras without effects may have entries too, so only those with a full set are looked at.
	const full = entries.filter((entry) => entry.defaultRenderingPipeline);
	expect(full.map(({ cameraId }) => cameraId).toSorted()).toEqual(cameras.map(({ id }) => id).toSorted());
	for (const entry of full) {
		// Comparing arrays of keys checks their order as well, which a byte-for-byte match depends
		// on.
		expect(Object.keys(entry)).toEqual([
			"cameraId",
			"ssao2RenderingPipeline",
			"vlsPostProcess",
			"ssrRenderingPipeline",
			"motionBlurPostProcess",
			"defaultRenderingPipeline",
			"taaRenderingPipeline",
			"iblShadowsRenderPipeline",
		]);
		// The key is spelt this way in the saved file, and correcting it here would break the
		// match.
		expect(entry.ssrRenderingPipeline).toHaveProperty("blurDispersionStrehgth");
		expect(entry.defaultRenderingPipeline.colorGradingTexture).toMatchObject({ name: "assets/warm.3dl" });
	}

	const missing: string[] = [];
	// Subscribed before the scene opens, so that no line written during loading is lost.
	onConsoleLineObservable.add(({ text }) => missing.push(text));
	const { scene, save, lines } = await openScene();
	expect(trouble(lines)).toEqual([]);
	// Polls, because the line about the colour table may come after the scene has opened.
	await expect.poll(() => missing.join()).toContain("warm.3dl");
	expect(scene.getCameraById("camera-1")!.postProcesses).toHaveLength(effectKinds.length);
	// Something else is saved, so that the settings are written anew.
	const { fogDensity } = scene;
	scene.fogDensity = 0.7;
	expect(await save()).toBe(true);
	const config = await readConfig();
	// Compared as text, since toEqual would overlook a different order of keys.
	expect(JSON.stringify(config.rendering)).toBe(JSON.stringify(entries));
	// With the old fog back, the whole folder has to equal the first save again.
	scene.fogDensity = fogDensity;
	expect(await save()).toBe(true);
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("a folder from before cameras had effects stays as it is until one is switched on", async () => {
	await createScene();
	const config = await readConfig();
	// Reduces each entry to its camera's id, as if no effect had ever been stored.
	await writeConfig({ ...config, rendering: config.rendering.map(({ cameraId }: PlainRecord) => ({ cameraId })) });
	const before = await readFolder();
	const { scene, save } = await openScene();
	expect(scene.cameras.flatMap(({ postProcesses }) => postProcesses)).toEqual([]);
	expect(await save()).toBe(true);
	// A camera without effects must not gain any keys through a save.
	expect(compare(before, await readFolder())).toEqual([]);
	addEveryEffect(scene, scene.activeCamera!, 1);
	expect(await save()).toBe(true);
	const { rendering } = await readConfig();
	const named = rendering.filter((entry: PlainRecord) => Object.keys(entry).length > 1);
	// toMatchObject wants arrays of equal length, so this also proves that no other camera got
	// settings.
	expect(named).toMatchObject([{ cameraId: scene.activeCamera!.id, taaRenderingPipeline: { clampHistory: true } }]);
});

test("a damaged record costs only itself, and stays until somebody switches that effect", async () => {
	await createScene();
	const config = await readConfig();
	const entry = config.rendering.find(({ cameraId }: PlainRecord) => cameraId === "camera-1");
	// The exposure is text where a number belongs, which makes this one record unreadable.
	const damaged = { imageProcessingEnabled: true, exposure: "bright" };
	// The second record is sound and has to load in spite of its damaged neighbour.
	Object.assign(entry, { defaultRenderingPipeline: damaged, taaRenderingPipeline: { factor: 0.1 } });
	await writeConfig(config);
	const { scene, save, lines } = await openScene();
	const camera = scene.getCameraById("camera-1")!;
	expect(trouble(lines).join()).toContain("exposure");
	expect(camera.postProcesses.map((effect) => effect.getClassName())).toEqual(["TAARenderingPipeline"]);
	const readRecord = async () =>
		(await readConfig()).rendering.find(({ cameraId }: PlainRecord) => cameraId === "camera-1").defaultRenderingPipeline;
	scene.fogDensity += 1;
	expect(await save()).toBe(true);
	// The save wrote the settings anew, yet the record that could not be loaded is kept as it was
	// found.
	expect(await readRecord()).toEqual(damaged);
	addEveryEffect(scene, camera, 1);
	expect(await save()).toBe(true);
	// The default of 1 plus the shift of 1: the new effect's record has replaced the damaged one.
	expect((await readRecord()).exposure).toBe(2);
});
