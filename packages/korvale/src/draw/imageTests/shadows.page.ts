import {
	type Light,
	Matrix,
	Mesh,
	MeshBuilder,
	PBRMaterial,
	type PointLight,
	ShadowGenerator,
	type SpotLight,
	StandardMaterial,
} from "../../index.ts";
import type { Case } from "./case.page.ts";
import { addSun, pointLightAbove, shadow, spotAbove, sunShadow } from "./things.page.ts";

/** Of something transparent. */
const transparentShadow = (prepare?: (generator: ShadowGenerator) => void) =>
	shadow(addSun, (generator) => {
		const scene = generator.getLight().getScene();
		scene.getMeshByName("box")!.material = Object.assign(new StandardMaterial("glass", scene), { alpha: 0.5 });
		prepare?.(generator);
	});

/** Of glass as models bring it: opaque, but what stands behind it shows. */
const glassShadow = (refractionIntensity: number, settings: Partial<ShadowGenerator>) =>
	shadow(addSun, (generator) => {
		const scene = generator.getLight().getScene();
		const glass = new PBRMaterial("glass", scene);
		Object.assign(glass.subSurface, { isRefractionEnabled: true, refractionIntensity });
		scene.getMeshByName("box")!.material = glass;
		Object.assign(generator, settings);
	});

export const shadows: Case[] = [
	...[{}, { transparencyShadow: true }].map((settings) => ({
		name: `the sun shines through clear glass ${JSON.stringify(settings)}`,
		build: glassShadow(1, settings),
		change: (g: ShadowGenerator) => void g.getShadowMap()!.renderList!.splice(0),
		max: 0.01,
	})),
	{
		name: "half the light comes through dim glass",
		build: glassShadow(0.5, { transparencyShadow: true }),
		path: "enableSoftTransparentShadow",
		to: true,
		min: 0.02,
	},
	...(
		[
			["sun", sunShadow()],
			["soft sun", sunShadow((g) => void (g.usePercentageCloserFiltering = true))],
			["sun of a size", sunShadow((g) => void (g.useContactHardeningShadow = true))],
			["exponential sun", sunShadow((g) => void (g.useBlurExponentialShadowMap = true))],
			["cascaded sun", shadow(addSun, undefined, true)],
			["lamp", shadow(pointLightAbove)],
			["spot", shadow(spotAbove)],
		] as const
	).map(([light, build]) => ({ name: `shadow darkness, ${light}`, build, path: "darkness", to: 1, min: 1 })),
	{
		// With a far plane at that distance, the near plane would be too far away.
		name: "shadow darkness, lamp whose range ends long before its farthest caster",
		build: (scene) => {
			const generator = shadow(pointLightAbove)(scene);
			(generator.getLight() as PointLight).range = 20;
			const tower = MeshBuilder.CreateBox("tower", { size: 1 }, scene);
			tower.position.x = 100_000;
			return generator.addShadowCaster(tower);
		},
		path: "darkness",
		to: 1,
		min: 1,
	},
	{
		name: "cascades of a fixed length",
		build: shadow(addSun, (g) => void Object.assign(g, { lambda: 0, shadowMaxZ: 200 }), true),
		path: "autoCalcDepthBounds",
		to: false,
		min: 0.05,
	},
	...(["poisson", "percentageCloser", "contactHardening"] as const).map((filter) => ({
		name: `shadow filter, ${filter}`,
		build: sunShadow(),
		path: "_filter",
		to: filter,
		min: 0.02,
	})),
	...(
		[
			["bias", 1, sunShadow()],
			["normalBias", 1, sunShadow()],
			["blurScale", 10, sunShadow((g) => void (g.usePoissonSampling = true))],
			["filteringQuality", ShadowGenerator.QUALITY_LOW, sunShadow((g) => void (g.usePercentageCloserFiltering = true))],
			["contactHardeningLightSizeUVRatio", 0.5, sunShadow((g) => void (g.useContactHardeningShadow = true))],
			["transparencyShadow", true, transparentShadow()],
			["enableSoftTransparentShadow", true, transparentShadow((g) => void (g.transparencyShadow = true))],
			["stabilizeCascades", true, shadow(addSun, undefined, true)],
			["lambda", 0, shadow(addSun, (g) => void Object.assign(g, { autoCalcDepthBounds: false, shadowMaxZ: 1000, lambda: 1 }), true)],
			["penumbraDarkness", 0, shadow(addSun, (g) => void (g.usePercentageCloserFiltering = true), true)],
		] as const
	).map(([path, to, build]) => ({ name: `shadow ${path}`, build, path, to, min: 0.02 })),
	{
		name: "shadow of a spot, from a narrower cone",
		build: shadow(spotAbove),
		change: (g: ShadowGenerator) => void ((g.getLight() as SpotLight).shadowAngleScale = 0.1),
		min: 0.1,
	},
	{ name: "shadow map of another size", build: sunShadow(), change: (g: ShadowGenerator) => g.getShadowMap()!.resize(32), min: 0.02 },
	{
		name: "shadow caster leaves",
		build: sunShadow(),
		change: (g: ShadowGenerator) => void g.getShadowMap()!.renderList!.splice(0),
		min: 1,
	},
	{
		name: "a sky that casts shadows leaves the scene in the light",
		build: sunShadow((g) => {
			const sky = MeshBuilder.CreateBox("sky", { size: 100, sideOrientation: Mesh.BACKSIDE }, g.getLight().getScene());
			sky.infiniteDistance = true;
		}),
		change: (g: ShadowGenerator, scene) => void g.addShadowCaster(scene.getMeshByName("sky")!),
		max: 0.01,
	},
	{
		name: "shadow predicate",
		build: sunShadow(),
		change: (g: ShadowGenerator) => void (g.getShadowMap()!.renderListPredicate = () => false),
		min: 1,
	},
	{
		name: "another light's shadows end",
		build: (scene) => {
			const previous = addSun(scene);
			previous.intensity = 0;
			const generator = sunShadow()(scene);
			const other = MeshBuilder.CreateBox("other", { size: 1 }, scene);
			other.position.set(1.5, 1.2, 0);
			new ShadowGenerator(256, previous).addShadowCaster(other);
			generator.addShadowCaster(scene.getMeshByName("ground")!);
			return previous;
		},
		change: (light: Light) => light.setEnabled(false),
		max: 0.01,
	},
	{ name: "shadow caster moves", build: sunShadow(), change: (_, scene) => void (scene.getMeshByName("box")!.position.x = 2), min: 1 },
	{
		name: "receiveShadows",
		build: sunShadow(),
		change: (_, scene) => void (scene.getMeshByName("ground")!.receiveShadows = false),
		min: 1,
	},
	{
		name: "shadow of a thin instance",
		build: sunShadow(),
		change: (_, scene) => void (scene.getMeshByName("box") as Mesh).thinInstanceAdd([Matrix.Identity(), Matrix.Translation(-1.5, 0, 0)]),
	},
];
