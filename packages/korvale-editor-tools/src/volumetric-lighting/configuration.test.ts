/*
 * Checks how volumetric lighting settings are read, measured and saved, without drawing anything.
 * Records pass through the normalizing function, a pipeline adapts the defaults to its scene and
 * writes its configuration out again, and lights carry their own settings in their metadata. The
 * last test feeds lights to `readLights` and then reads from the statistics how each one is
 * shadowed, and why. Each test gets a fresh scene with a camera and one distant box.
 */
import {
	CascadedShadowGenerator,
	DirectionalLight,
	FreeCamera,
	Light,
	MeshBuilder,
	NullEngine,
	PointLight,
	Scene,
	ShadowGenerator,
	Vector3,
} from "korvale";
import { beforeEach, describe, expect, test } from "vitest";
import { normalizeVolumetricLightingConfiguration } from "./configuration.ts";
import { ensureVolumetricLightConfiguration } from "./light-configuration.ts";
import { VolumetricLightingRenderingPipeline } from "./pipeline.ts";

let scene: Scene;
let camera: FreeCamera;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	camera = new FreeCamera("camera", new Vector3(0, 0, -100), scene);
	const box = MeshBuilder.CreateBox("box", { size: 2 }, scene);
	box.position.z = 200;
	// No frame is rendered here, so the matrix is computed by hand; otherwise the box could still
	// be measured at the origin.
	box.computeWorldMatrix(true);
});

test("a record keeps what it holds; missing and damaged values become the usual ones", () => {
	const usual = normalizeVolumetricLightingConfiguration({});
	// One wrong element is enough to drop a whole array, and NaN counts as damaged although its
	// type is number. Only `intensity` survives.
	const damaged = {
		intensity: 3,
		steps: null,
		fogEnd: null,
		ambientColor: [1, "red", 0],
		temporalAccumulation: "yes",
		fogMode: Number.NaN,
	};
	expect(normalizeVolumetricLightingConfiguration(damaged)).toEqual({ ...usual, intensity: 3 });
	const own = { ...usual, steps: 128, ambientColor: [0.1, 0.2, 0.3], screenSpaceShadows: false, debugMode: 2 };
	expect(normalizeVolumetricLightingConfiguration(own)).toEqual(own);
});

test("a pipeline measures its scene, and keeps its configuration when a record is applied", () => {
	const pipeline = new VolumetricLightingRenderingPipeline("air", scene, camera);
	const { configuration } = pipeline;
	// The camera is 300 away from the centre of the box, whose corners lie √(1 + 1 + 1) ≈ 1.73
	// from that centre. The default of 1000 would stay if nothing were measured.
	expect(configuration.fogEnd).toBeCloseTo(300 + Math.sqrt(3));
	expect(camera.postProcesses).toEqual([pipeline]);
	pipeline.applyConfiguration({ ...configuration, intensity: 7 });
	// Values are written into the existing object, so whoever holds it goes on seeing the current
	// ones.
	expect(pipeline.configuration).toBe(configuration);
	const written = JSON.parse(JSON.stringify(pipeline.serializeConfiguration()));
	expect(written).toEqual({ ...configuration });
	configuration.ambientColor = [1, 1, 1];
	expect(written.ambientColor).toEqual([0, 0, 0]);
	pipeline.dispose();
	expect(pipeline.isDisposed).toBe(true);
	expect(camera.postProcesses).toEqual([]);
});

describe("settings of a light", () => {
	test("looking at them stores nothing; what differs travels with the light and its copies", () => {
		const lamp = new PointLight("lamp", Vector3.Zero(), scene);
		// Taken before the settings are first asked for, to show that asking alone adds nothing to
		// a saved light.
		const before = JSON.stringify(lamp.serialize());
		const settings = ensureVolumetricLightConfiguration(lamp);
		expect(ensureVolumetricLightConfiguration(lamp)).toBe(settings);
		expect({ ...settings }).toMatchObject({ enabled: true, color: [1, 1, 1] });
		expect(JSON.stringify(lamp.serialize())).toBe(before);

		settings.volumeIntensity = 4;
		settings.color = [1, 0, 0];
		// The detour through JSON is what a scene file does to a light. The copy must own its
		// settings: setting 9 there leaves 4 here.
		const reread = Light.Parse(JSON.parse(JSON.stringify(lamp.serialize())), scene)!;
		const copied = ensureVolumetricLightConfiguration(reread);
		expect({ ...copied }).toEqual({ ...settings });
		copied.volumeIntensity = 9;
		expect(settings.volumeIntensity).toBe(4);

		settings.volumeIntensity = 1;
		settings.color = [1, 1, 1];
		// Values that are back at their defaults are removed from the metadata again, not stored
		// as such.
		expect(lamp.metadata).toEqual({});
	});

	test("the statistics tell what shadows the volumetric light of each light", () => {
		const pipeline = new VolumetricLightingRenderingPipeline("air", scene, camera);
		// There are no statistics until `readLights` has run.
		expect(pipeline.getStats()).toBeNull();
		// Two lights share the name "sun", which does no harm as the statistics are keyed by
		// `uniqueId`.
		const lights = {
			mapped: new DirectionalLight("sun", new Vector3(0, -1, 0), scene),
			cascaded: new DirectionalLight("sun", new Vector3(0, -1, 0), scene),
			plain: new PointLight("plain", Vector3.Zero(), scene),
			dark: new PointLight("dark", Vector3.Zero(), scene),
			clustered: new PointLight("clustered", Vector3.Zero(), scene),
			off: new PointLight("off", Vector3.Zero(), scene),
			clear: new PointLight("clear", Vector3.Zero(), scene),
		};
		new ShadowGenerator(64, lights.mapped);
		new CascadedShadowGenerator(64, lights.cascaded);
		new ShadowGenerator(64, lights.dark);
		lights.dark.shadowEnabled = false;
		ensureVolumetricLightConfiguration(lights.off).enabled = false;
		ensureVolumetricLightConfiguration(lights.clear).castVolumetricShadows = false;
		// The value tells whether a light is clustered.
		const all = new Map<Light, boolean>(Object.values(lights).map((light) => [light, light === lights.clustered]));
		const occlusions = () => pipeline.readLights(all).map((light) => light?.occlusion);
		// In the order of `lights`. A shadow generator counts only while shadows are enabled on
		// its light, so "dark" falls back to the screen like "plain". A disabled light yields no
		// entry, while "clear" is still scattered, but without shadows.
		expect(occlusions()).toEqual(["shadowMap", "shadowMap", "screen", "screen", "screen", undefined, "none"]);
		const reasonOf = (light: Light) => pipeline.getStats()!.perLight[light.uniqueId]!.reason;
		expect(reasonOf(lights.mapped)).toContain("shadow map the light already renders");
		expect(reasonOf(lights.dark)).toContain("shadows are disabled on this light");
		expect(reasonOf(lights.clustered)).toContain("clustered lighting doesn't support");
		expect(reasonOf(lights.off)).toContain("no light shafts");

		pipeline.configuration.screenSpaceShadows = false;
		// The three lights that relied on the screen have nothing left to shadow them; shadow maps
		// are unaffected. This call also renews the reasons read below.
		expect(occlusions()).toEqual(["shadowMap", "shadowMap", "none", "none", "none", undefined, "none"]);
		expect(reasonOf(lights.clustered)).toContain("Not occluded at all");
	});
});
