/*
 * Lists picture cases for shadows of suns, lamps and spots. The imported `shadow` and `sunShadow`
 * take an optional callback that prepares the generator, and give back a `build` function; run
 * with a scene, that function sets up the meshes `ground` and `box` and returns the generator.
 * Most paths and changes therefore start at the generator, and reach the scene through its light
 * or by mesh name. The local helpers swap the box's material before the first picture. Several
 * cases take the casters away afterwards, to show how much shadow there was.
 */
import {
	type BlockValue,
	type Light,
	Matrix,
	Mesh,
	MeshBuilder,
	NodeMaterial,
	NodeMaterialBlock,
	PBRMaterial,
	PointLight,
	type Scene,
	ShadowGenerator,
	type SpotLight,
	StandardMaterial,
	NodeMaterialBlockConnectionPointTypes as types,
	Vector3,
} from "../../index.ts";
import type { Case } from "./case.page.ts";
import { addSun, checker, pointLightAbove, shadow, spotAbove, sunShadow } from "./things.page.ts";

/** Of something transparent. */
const transparentShadow = (prepare?: (generator: ShadowGenerator) => void) =>
	shadow(addSun, (generator) => {
		// The callback gets nothing but the generator, so the scene comes from its light. The box
		// must exist by now.
		const scene = generator.getLight().getScene();
		scene.getMeshByName("box")!.material = Object.assign(new StandardMaterial("glass", scene), { alpha: 0.5 });
		// Runs last, so `prepare` finds the transparent material in place.
		prepare?.(generator);
	});

/** Of glass as models bring it: opaque, but what stands behind it shows. */
const glassShadow = (refractionIntensity: number, settings: Partial<ShadowGenerator>) =>
	shadow(addSun, (generator) => {
		const scene = generator.getLight().getScene();
		const glass = new PBRMaterial("glass", scene);
		// Intensity 1 serves as clear glass in the cases below, 0.5 as dim glass.
		Object.assign(glass.subSurface, { isRefractionEnabled: true, refractionIntensity });
		scene.getMeshByName("box")!.material = glass;
		Object.assign(generator, settings);
	});

/** Of something that leaves out all of its pixels, or moves all of its vertices to one point: there is no shadow. */
const emptyShadow = (end: string, input: string, value: BlockValue) =>
	sunShadow((generator) => {
		// Builds a graph in which one constant input drives the block `end`. The input's type
		// follows from the value: the number 2 becomes a float, the vector (0, -9, 0) a `Vector3`.
		const scene = generator.getLight().getScene();
		const type = typeof value === "number" ? types.Float : types.Vector3;
		const given = Object.assign(new NodeMaterialBlock("InputBlock"), { type, value });
		const graph = new NodeMaterial("graph", scene);
		// `connect` returns the block it is called on, so it can stand in the list. All blocks
		// must be attached before `build` runs.
		graph.attachedBlocks = [new NodeMaterialBlock("FragmentOutputBlock"), new NodeMaterialBlock(end).connect(input, given), given];
		graph.build();
		scene.getMeshByName("box")!.material = graph;
	});

export const shadows: Case[] = [
	...(
		[
			["cut out", "DiscardBlock", "cutoff", 2],
			["moved", "VertexOutputBlock", "position", new Vector3(0, -9, 0)],
		] as const
	).map(([name, end, input, value]) => ({
		name: `shadow of what a graph has ${name}`,
		build: emptyShadow(end, input, value),
		// Empties the list of casters in place. If the box cast no shadow before, the picture
		// stays as it was.
		change: (g: ShadowGenerator) => void g.getShadowMap()!.renderList!.splice(0),
		max: 0.01,
	})),
	...(["alpha", "visibility"] as const).map((path) => ({
		name: `shadow that fades by ${path}`,
		build(scene: Scene) {
			transparentShadow((g) => void Object.assign(g, { transparencyShadow: true, enableSoftTransparentShadow: true }))(scene);
			const box = scene.getMeshByName("box")!;
			// `alpha` belongs to the material and `visibility` to the mesh, so the path decides
			// which of them is returned.
			return path === "alpha" ? box.material! : box;
		},
		path,
		to: 0.3,
		min: 0.2,
	})),
	{
		name: "shadow whose cut-off changes",
		build(scene) {
			// The left side is there for its effect: it creates the box that the right side looks
			// up.
			const box = sunShadow()(scene) && scene.getMeshByName("box")!;
			const leaves = new StandardMaterial("leaves", scene);
			// An alpha of 100 out of 255 is about 0.39. That is below the cut-off of 0.5 but above
			// 0.2, so these parts of the box appear once the cut-off is lowered.
			Object.assign(leaves, { opacityTexture: checker(scene, [0, 0, 0, 100]), transparencyMode: 1, alphaCutOff: 0.5 });
			return (box.material = leaves);
		},
		path: "alphaCutOff",
		to: 0.2,
	},
	{
		name: "a lamp in a room, however far its level goes",
		build(scene) {
			const generator = shadow((scene) => new PointLight("lamp", new Vector3(50, 400, 0), scene))(scene);
			// Sizes, positions and camera all grow by 100, so the view keeps its proportions while
			// the distances become those of a large room.
			for (const mesh of scene.meshes) {
				mesh.scaling.set(100, 100, 100);
				mesh.position.scaleInPlace(100);
			}
			scene.activeCamera!.position.scaleInPlace(100);
			return generator;
		},
		change(generator: ShadowGenerator, scene) {
			const far = MeshBuilder.CreateBox("far", {}, scene);
			// This caster is a million units away, thousands of times farther than the lamp is
			// from the room. Taking it into the shadow map must not spoil the shadow of the box.
			far.position.x = 1e6;
			generator.addShadowCaster(far);
		},
		max: 0.5,
	},
	{
		name: "cascades that are drawn once, where the camera goes",
		build: shadow(addSun, (g) => void (g.getShadowMap()!.refreshRate = 0), true),
		// The shadow map has a refresh rate of 0, so the cascades have to suit the new place of
		// the camera without being drawn in every frame.
		change: (_, scene) => void scene.activeCamera!.position.addInPlace(new Vector3(-2, -1, 2)),
	},
	{
		name: "cascades beyond 100 metres",
		build(scene) {
			const generator = shadow(addSun, undefined, true)(scene);
			for (const name of ["ground", "box"]) {
				const mesh = scene.getMeshByName(name)!;
				mesh.scaling.scaleInPlace(5000);
				mesh.position.scaleInPlace(5000);
			}
			// The camera is about 35,400 from the origin, so the far plane has to move out to
			// 100,000 for the enlarged scene to be seen.
			Object.assign(scene.activeCamera!, { position: new Vector3(0, 25_000, -25_000), maxZ: 100_000 });
			return generator;
		},
		path: "darkness",
		to: 1,
		min: 1,
	},
	...[{}, { transparencyShadow: true }].map((settings) => ({
		name: `the sun shines through clear glass ${JSON.stringify(settings)}`,
		build: glassShadow(1, settings),
		// Fully clear glass should cast no shadow under either setting, so removing it as a caster
		// must not show.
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
			// 5000 times as far away as the range of 20 set above.
			tower.position.x = 100_000;
			// Returns the generator, on which `darkness` is set.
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
		// Narrows only the cone used for the shadow map, not the light itself.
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
			// The box encloses the scene and shows its inner faces. It is there from the start but
			// becomes a caster only in the change, so the pictures differ in nothing but that.
			const sky = MeshBuilder.CreateBox("sky", { size: 100, sideOrientation: Mesh.BACKSIDE }, g.getLight().getScene());
			sky.infiniteDistance = true;
		}),
		change: (g: ShadowGenerator, scene) => void g.addShadowCaster(scene.getMeshByName("sky")!),
		max: 0.01,
	},
	{
		name: "shadow predicate",
		build: sunShadow(),
		// A predicate that turns down every mesh leaves the map without casters, although the list
		// was never emptied by hand.
		change: (g: ShadowGenerator) => void (g.getShadowMap()!.renderListPredicate = () => false),
		min: 1,
	},
	{
		name: "another light's shadows end",
		// The first sun has no intensity, so its shadow of the box `other` cannot be seen.
		// Switching that sun off must leave the second sun's shadows as they are, although the
		// scene then has one shadow light fewer.
		build: (scene) => {
			const previous = addSun(scene);
			previous.intensity = 0;
			const generator = sunShadow()(scene);
			const other = MeshBuilder.CreateBox("other", { size: 1 }, scene);
			other.position.set(1.5, 1.2, 0);
			new ShadowGenerator(256, previous).addShadowCaster(other);
			// Looks up the ground by name, so `sunShadow` must have run before.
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
		// Once a mesh has thin instances, it is drawn only where their matrices put it. The
		// identity keeps the box in its place, and the second matrix adds one 1.5 to the side,
		// which needs a shadow too.
		change: (_, scene) => void (scene.getMeshByName("box") as Mesh).thinInstanceAdd([Matrix.Identity(), Matrix.Translation(-1.5, 0, 0)]),
	},
];
