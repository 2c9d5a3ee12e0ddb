/*
 * Table of image cases about materials, put together from compact rows and from cases written out.
 * The rows hold a path, a new value and, where a plain sphere wouldn't show the change, a builder
 * that prepares the surface; `physicalMaterials` and `materials` turn them into cases with a name.
 * Texture rows start without the texture and get one, while the standard rows with `null` go the
 * other way. Cases with `max` guard against differences that must not appear, the others against
 * changes that don't show.
 */
import {
	type BlockValue,
	Color3,
	Constants,
	Matrix,
	type Mesh,
	MeshBuilder,
	MeshDebugPlugin,
	NodeMaterial,
	NodeMaterialBlock,
	NodeMaterialBlockConnectionPointTypes,
	PBRMaterial,
	type Scene,
	SetPropertyByPath,
	ShaderMaterial,
	StandardMaterial,
	Vector3,
} from "../../index.ts";
import type { ShaderContext } from "../surface/shaderContext.ts";
import type { Case, Region } from "./case.page.ts";
import { checker, loadedTexture, pbr, red, sky, sphere, standard, withSky } from "./things.page.ts";

/**
 * Both ambient cases need light from the surroundings, as that is what an ambient texture darkens.
 */
const withAmbient = pbr(async (material, scene) => {
	scene.environmentTexture = await sky(scene);
	material.ambientTexture = checker(scene);
});

/** A normal map that leans to the right; its alpha, the height, is higher on every second square. */
const slope = (scene: Scene) => checker(scene, [220, 128, 180, 255], [128, 128, 255, 0]);

/** A physical surface with a texture, made of blocks. */
function graphMaterial(scene: Scene): NodeMaterial {
	// Has to describe the same surface as the physical material it is compared with: grey of 0.4
	// times the texture, metallic 0.5, roughness 0.4.
	const { Float, Color3: Color } = NodeMaterialBlockConnectionPointTypes;
	const input = (type: number, value: BlockValue) => Object.assign(new NodeMaterialBlock("InputBlock"), { type, value });
	const texture = Object.assign(new NodeMaterialBlock("TextureBlock"), { texture: checker(scene) });
	const tint = input(Color, new Color3(1, 1, 1));
	// Feeds two places, the colour and the roughness, so the graph also covers an output that is
	// used twice.
	const shade = input(Float, 0.4);
	// Multiplies a colour by a single number: white times 0.4 gives 0.4 in all three channels.
	const shaded = new NodeMaterialBlock("MultiplyBlock").connect("left", tint).connect("right", shade);
	const color = new NodeMaterialBlock("MultiplyBlock").connect("left", texture, "rgb").connect("right", shaded);
	const light = new NodeMaterialBlock("PBRLightBlock")
		.connect("color", color)
		.connect("metallic", input(Float, 0.5))
		.connect("roughness", shade);
	const material = new NodeMaterial("graph", scene);
	const output = new NodeMaterialBlock("FragmentOutputBlock").connect("rgb", light);
	// Collects the blocks joined to the light, among them the metallic input, which has no
	// variable of its own and would otherwise be missing from the list.
	const inputs = [...light.connections.values()].map(({ block }) => block);
	// `shade` appears twice, by name and as the roughness input; the set keeps it once. The list
	// must be complete before `build`.
	material.attachedBlocks = [...new Set([texture, tint, shade, shaded, ...inputs, light, output])];
	material.build();
	return material;
}

/** One row a value: path, new value, and where it needs more than a plain sphere how that is made. */
const pbrValues: [path: string, to: unknown, build?: ReturnType<typeof pbr>][] = [
	["albedoColor.r", 1],
	["alpha", 0.3],
	["metallic", 1],
	["roughness", 1],
	["metallicF0Factor", 0, withSky()],
	["baseWeight", 0],
	["emissiveColor.g", 1],
	["emissiveIntensity", 0, pbr((m) => void (m.emissiveColor = red))],
	["directIntensity", 0],
	["environmentIntensity", 0, withSky()],
	["specularIntensity", 0, withSky()],
	["disableLighting", true],
	["unlit", true],
	["reflectionColor.r", 0, withSky((m) => void (m.metallic = 1))],
	["metallicReflectanceColor.r", 0, withSky((m) => void (m.metallicF0Factor = 8))],
	["albedoColor.g", 0, pbr((m) => void Object.assign(m, { metallic: null, roughness: null }))],
	["reflectivityColor.r", 0, withSky((m) => void Object.assign(m, { metallic: null, roughness: null, microSurface: 0.9 }))],
	["microSurface", 0.2, withSky((m) => void Object.assign(m, { metallic: null, roughness: null, microSurface: 0.9 }))],
	["sheen.isEnabled", true],
	["sheen.intensity", 0, pbr((m) => void (m.sheen.isEnabled = true))],
	["sheen.color.g", 0, pbr((m) => void (m.sheen.isEnabled = true))],
	["iridescence.isEnabled", true, withSky((m) => void (m.metallic = 1))],
	["iridescence.maximumThickness", 900, withSky((m) => void Object.assign(m, { metallic: 1 }, (m.iridescence.isEnabled = true)))],
	["iridescence.indexOfRefraction", 2, withSky((m) => void Object.assign(m, { metallic: 1 }, (m.iridescence.isEnabled = true)))],
	["clearCoat.isEnabled", true, withSky((m) => void (m.roughness = 1))],
	["anisotropy.intensity", 0, pbr((m) => void Object.assign(m, { metallic: 1 }, (m.anisotropy.isEnabled = true)))],
	["anisotropy.angle", 1.5, pbr((m) => void Object.assign(m, { metallic: 1 }, (m.anisotropy.isEnabled = true)))],
	["subSurface.isRefractionEnabled", true, withSky()],
	[
		"subSurface.indexOfRefraction",
		1.05,
		withSky((m) => void Object.assign(m, { roughness: 0 }, (m.subSurface.isRefractionEnabled = true))),
	],
	["subSurface.refractionIntensity", 0.2, withSky((m) => void (m.subSurface.isRefractionEnabled = true))],
	["subSurface.isTranslucencyEnabled", true],
	["subSurface.translucencyIntensity", 0.1, pbr((m) => void (m.subSurface.isTranslucencyEnabled = true))],
	["subSurface.tintColor.r", 0.1, pbr((m) => void (m.subSurface.isTranslucencyEnabled = true))],
	["imageProcessingConfiguration.exposure", 2],
	["imageProcessingConfiguration.contrast", 1.8],
	["imageProcessingConfiguration.toneMappingEnabled", true],
	["invertNormalMapX", true, pbr((m, scene) => void (m.bumpTexture = slope(scene)))],
	["disableBumpMap", true, pbr((m, scene) => void (m.bumpTexture = slope(scene)))],
	["useObjectSpaceNormalMap", true, pbr((m, scene) => void (m.bumpTexture = slope(scene)))],
	[
		"useParallax",
		true,
		pbr((m, scene) => void Object.assign(m, { bumpTexture: slope(scene), albedoTexture: checker(scene), parallaxScaleBias: 0.3 })),
	],
	["useAlphaFromAlbedoTexture", true, pbr((m, scene) => void (m.albedoTexture = checker(scene)))],
	["transparencyMode", PBRMaterial.PBRMATERIAL_OPAQUE, pbr((m) => void (m.alpha = 0.3))],
	[
		"alphaCutOff",
		0.9,
		pbr((m, scene) => void Object.assign(m, { forceAlphaTest: true, albedoTexture: checker(scene, [255, 255, 255, 200]) })),
	],
	["forceAlphaTest", true, pbr((m, scene) => void (m.albedoTexture = checker(scene)))],
	["ambientTextureStrength", 0, withAmbient],
	["useRadianceOcclusion", false, withAmbient],
	[
		"useMetallnessFromMetallicTextureBlue",
		true,
		withSky((m) => void Object.assign(m, { metallic: null, roughness: null, metallicTexture: checker(m.getScene(), [255, 255, 0, 255]) })),
	],
];

/** Textures that a surface can have; drawn without, then with one. */
const pbrTextures: [slot: string, build?: ReturnType<typeof pbr>][] = [
	["albedoTexture"],
	["bumpTexture"],
	["metallicTexture", withSky((m) => void (m.metallic = 1))],
	["microSurfaceTexture"],
	["reflectivityTexture", withSky((m) => void Object.assign(m, { metallic: null, roughness: null }))],
	["metallicReflectanceTexture", withSky((m) => void (m.metallicF0Factor = 8))],
	["ambientTexture", withSky()],
	["emissiveTexture", pbr((m) => void (m.emissiveColor = red))],
	["opacityTexture"],
	["lightmapTexture"],
	["sheen.texture", pbr((m) => void (m.sheen.isEnabled = true))],
	["clearCoat.bumpTexture", withSky((m) => void (m.clearCoat.isEnabled = true))],
	["anisotropy.texture", pbr((m) => void Object.assign(m, { metallic: 1 }, (m.anisotropy.isEnabled = true)))],
	["iridescence.texture", withSky((m) => void Object.assign(m, { metallic: 1 }, (m.iridescence.isEnabled = true)))],
	[
		"subSurface.thicknessTexture",
		pbr((m) => void Object.assign(m.subSurface, { isTranslucencyEnabled: true, tintColor: new Color3(0.1, 0.5, 1) })),
	],
	["detailMap.texture", pbr((m) => void (m.detailMap.isEnabled = true))],
];

/**
 * Each row gives a path, its new value and optionally a builder; without one, a plain standard
 * surface is used. `null` takes away a texture that the builder put there, so these rows show that
 * a surface also goes back to having none.
 */
const standardValues: [path: string, to: unknown, build?: ReturnType<typeof standard>][] = [
	["diffuseColor.r", 1],
	["specularColor.r", 0],
	["specularPower", 4],
	["emissiveColor.b", 1],
	["alpha", 0.3],
	["directIntensity", 0],
	["specularIntensity", 0],
	["disableLighting", true],
	["ambientColor.r", 1, standard((_, scene) => void (scene.ambientColor = new Color3(0.5, 0.5, 0.5)))],
	["diffuseTexture.uScale", 3, standard(async (m, scene) => void (m.diffuseTexture = await loadedTexture(scene)))],
	["diffuseTexture.level", 0.2, standard((m, scene) => void (m.diffuseTexture = checker(scene)))],
	["diffuseTexture", null, standard((m, scene) => void (m.diffuseTexture = checker(scene)))],
	["bumpTexture", null, standard((m, scene) => void (m.bumpTexture = slope(scene)))],
	["specularTexture", null, standard((m, scene) => void Object.assign(m, { specularTexture: checker(scene), specularPower: 4 }))],
	["emissiveTexture", null, standard((m, scene) => void (m.emissiveTexture = checker(scene)))],
	["ambientTexture", null, standard((m, scene) => void (m.ambientTexture = checker(scene)))],
	["opacityTexture", null, standard((m, scene) => void (m.opacityTexture = checker(scene)))],
	["reflectionTexture", null, standard(async (m, scene) => void (m.reflectionTexture = await sky(scene)))],
	["reflectionTexture.rotationY", 2, standard(async (m, scene) => void (m.reflectionTexture = await sky(scene)))],
	["wireframe", true],
	["pointsCloud", true],
];

const blended = (alphaMode: number) =>
	standard((material, scene) => {
		// A background other than black, because several modes agree when there is nothing behind
		// to mix with. Lighting is off, so the colour being mixed is the same all over the
		// surface.
		scene.clearColor.g = 0.5;
		Object.assign(material, { alpha: 0.3, alphaMode, disableLighting: true });
	});

/** They take as long as all others, and are drawn beside them. */
export const physicalMaterials: Case[] = pbrValues.map(([path, to, build = pbr()]) => ({ name: `PBR ${path}`, build, path, to }));

/**
 * Names must be unique, also across the other tables: a case is looked up by its name and the
 * first match wins, so a second one of the same name would never run.
 */
export const materials: Case[] = [
	...[5, 8, 9].map((coordinatesMode) => ({
		name: `a photo as sky is where one looks, wherever its box faces: mode ${coordinatesMode}`,
		build: standard(async (material, scene) => {
			material.reflectionTexture = Object.assign(await loadedTexture(scene), { coordinatesMode });
			// Without this, the changed normals would alter the lighting, and the case couldn't
			// tell that from a change in the reflected picture.
			material.disableLighting = true;
		}),
		change: (_: unknown, scene: Scene) => {
			const mesh = scene.meshes.find((mesh) => mesh.material) as Mesh;
			// Turns the normals at all vertices to the same diagonal; 0.577 is about 1 / √3, so
			// their length stays 1. If the picture were looked up by the normal, it would now
			// change completely.
			mesh.setVerticesData("normal", new Float32Array(mesh.getTotalVertices() * 3).fill(0.577));
		},
		max: 0.01,
	})),
	...pbrTextures.map(([path, build = pbr()]) => ({
		name: `PBR ${path}`,
		build,
		// Slots ending in `bumpTexture`, also the one of the clear coat, need a map with a lean,
		// since they read directions rather than colours. The rest get the checker.
		change: (material: PBRMaterial, scene: Scene) =>
			SetPropertyByPath(material, path, /bumpTexture$/.test(path) ? slope(scene) : checker(scene)),
	})),
	...standardValues.map(([path, to, build = standard()]) => ({ name: `standard ${path}`, build, path, to })),
	...Object.entries(Constants)
		// Colours multiplied beforehand come out the same.
		.filter(([name]) => name.startsWith("ALPHA_") && !/COMBINE|PREMULTIPLIED/.test(name))
		.map(([name, mode]) => ({ name, build: blended(Constants.ALPHA_COMBINE), path: "alphaMode", to: mode })),
	{
		name: "without blending, a see-through surface is solid",
		build: blended(Constants.ALPHA_DISABLE),
		// Alpha rises from 0.3 to 0.9, which must not show as long as blending is disabled.
		change: (material: StandardMaterial) => void (material.alpha = 0.9),
		max: 0.01,
	},
	{
		name: "shader material",
		build: (scene) => {
			const material = new ShaderMaterial("own", scene, {
				// Reads the second sheet of the array and multiplies it by the tint, so the case
				// covers both a vector and an index into a texture array.
				paint: ({ tsl, uniform, texture, uv }: ShaderContext) => tsl.vec4(uniform("tint", "vec3"), 1).mul(texture("sheets", 1).sample(uv)),
			});
			sphere(scene).material = material;
			// The setters can be chained and give back the material, which becomes the target of
			// the change.
			return material.setVector3("tint", new Vector3(1, 0, 0)).setTextureArray("sheets", [checker(scene), checker(scene)]);
		},
		// From red to blue through the setter alone, without a new shader being asked for.
		change: (material: ShaderMaterial) => void material.setVector3("tint", new Vector3(0, 0, 1)),
	},
	{
		name: "a matrix of an own shader",
		build: (scene) => {
			const material = new ShaderMaterial("own", scene, {
				// The colour is the matrix times (1, 0, 0, 1), so the matrix can be read off the
				// picture: identity leaves red.
				paint: ({ tsl, uniform }: ShaderContext) => uniform("turn", "mat4").mul(tsl.vec4(1, 0, 0, 1)),
			});
			sphere(scene).material = material;
			return material.setMatrix("turn", Matrix.Identity());
		},
		// Scaling x by 0 takes the red away: (1, 0, 0, 1) becomes (0, 0, 0, 1), which is black.
		change: (material: ShaderMaterial) => void material.setMatrix("turn", Matrix.Scaling(0, 1, 1)),
	},
	{
		name: "node material: an input",
		build: (scene) => {
			const material = new NodeMaterial("graph", scene);
			material.setToDefault();
			material.build();
			sphere(scene).material = material;
			return material;
		},
		// The value changes after `build` and no second one follows, so inputs must be read anew
		// for each picture and not be fixed in the shader.
		change: (material: NodeMaterial) => void (material.getInputBlocks()[0]!.value = new Color3(1, 0, 0)),
	},
	{
		name: "node material: the same surface as a physical one",
		build: pbr((m, scene) => void Object.assign(m, { albedoTexture: checker(scene), metallic: 0.5 })),
		// Swaps the whole material on the ball. The small `max` demands that blocks and physical
		// material compute the same light, not merely something similar.
		change: (_, scene) => void (scene.meshes[0]!.material = graphMaterial(scene)),
		max: 0.2,
	},
	...(["above", "below"] as const).map((side) => ({
		name: `glass shows a box on the side where it is: ${side} the middle`,
		build: pbr((m, scene) => {
			Object.assign(m, { roughness: 0, albedoColor: new Color3(1, 1, 1) });
			// An index this close to 1 hardly bends the view, so the box appears nearly where it
			// stands and the two regions can be compared.
			Object.assign(m.subSurface, { isRefractionEnabled: true, indexOfRefraction: 1.02 });
			const box = MeshBuilder.CreateBox("box", { size: 0.7 }, scene);
			// Above the middle and behind the ball, reaching from y 0.35 to 1.05.
			box.position.set(0, 0.7, 1.5);
			box.material = Object.assign(new StandardMaterial("red", scene), { emissiveColor: red });
		}) as Case["build"],
		// Moves the box far out of view. The image's middle is at row 36: rows 20 to 32 must lose
		// the red, while rows 40 to 52 must hardly change. An image behind the glass that is
		// upside down would fail both.
		change: (_: PBRMaterial, scene: Scene) => void (scene.getMeshByName("box")!.position.x = 50),
		region: (side === "above" ? [42, 20, 54, 32] : [42, 40, 54, 52]) as Region,
		...(side === "above" ? { min: 10 } : { max: 2 }),
	})),
	...[false, true].map((hasSky) => ({
		name: `a box behind glass moves, ${hasSky ? "with" : "without"} surroundings`,
		build: (hasSky ? withSky : pbr)((m: PBRMaterial) => {
			// Taken from the material, so that the same function serves either way of building the
			// surface.
			const scene = m.getScene();
			Object.assign(m, { albedoColor: new Color3(1, 1, 1), roughness: 0, metallic: 0 });
			m.subSurface.isRefractionEnabled = true;
			const box = MeshBuilder.CreateBox("box", { size: 0.8 }, scene);
			box.position.z = 2;
			box.material = Object.assign(new StandardMaterial("red", scene), { emissiveColor: red });
		}),
		// The box leaves the view, and only the 24 by 24 pixels about the centre are compared.
		// They lie where it was seen through the glass, so its disappearance has to reach the
		// refracted picture, with and without surroundings.
		change: (_: PBRMaterial, scene: Scene) => void (scene.getMeshByName("box")!.position.x = 50),
		region: [36, 24, 60, 48] as Region,
		min: 10,
	})),
	{
		name: "another material beside a broken one",
		build: pbr((_, scene) => {
			const broken = new PBRMaterial("broken", scene);
			// Makes this one material fail, on a box of its own. The change is then made to the
			// sound material, which must still be drawn and updated.
			broken.albedoColor = null as unknown as Color3; // as a script may do
			MeshBuilder.CreateBox("broken", { size: 1 }, scene).material = broken;
		}),
		path: "albedoColor.r",
		to: 1,
	},
	{
		name: "smooth metal turns rough",
		build: withSky((m) => void Object.assign(m, { metallic: 1, roughness: 0 })),
		path: "roughness",
		to: 1,
	},
	{
		name: "highlights without any sharpness aren't there",
		build: standard((m) => void Object.assign(m, { specularPower: 0, specularColor: Color3.Black() })),
		path: "specularColor",
		to: new Color3(1, 1, 1),
		max: 0.1,
	},
	{
		name: "the fourth number of vertex colours",
		build: pbr((m) => void (m.transparencyMode = PBRMaterial.PBRMATERIAL_ALPHABLEND)),
		change: (_, scene) => {
			const [mesh] = scene.meshes as Mesh[]; // the sphere
			// Four numbers a vertex: those at index 3, 7, 11 and so on are the alpha and get 0.2,
			// the rest stay 1. White leaves the surface's colour alone, so a difference can come
			// only from the alpha, for which the builder turns blending on.
			const colors = Float32Array.from({ length: mesh!.getTotalVertices() * 4 }, (_, index) => (index % 4 === 3 ? 0.2 : 1));
			mesh!.setVerticesData("color", colors);
		},
	},
	{
		name: "what stands behind glass in a scene without surroundings",
		build: pbr((m, scene) => {
			m.subSurface.isRefractionEnabled = true;
			const behind = MeshBuilder.CreateBox("behind", { size: 1 }, scene);
			// Behind the ball as seen by the camera, so it shows mainly through the glass.
			behind.position.z = 2;
			behind.material = Object.assign(new StandardMaterial("red", scene), { emissiveColor: red });
		}),
		// Hides the box without removing it; what the glass shows has to follow visibility too.
		change: (_, scene) => void (scene.getMeshByName("behind")!.isVisible = false),
	},
	{
		name: "the clear colour behind glass",
		build: pbr((m, scene) => {
			m.subSurface.isRefractionEnabled = true;
			// Starts with dark blue and no object behind the ball, so the glass has only the clear
			// colour to show.
			scene.clearColor.set(0, 0, 0.5, 1);
		}),
		// Red rises by about 230 and blue falls by about 128, a mean of (230 + 128) / 3 = 119 if
		// shown undimmed. The minimum of 50 therefore asks for a good part of it to come through,
		// in a region inside the ball.
		change: (_, scene) => void scene.clearColor.set(0.9, 0, 0, 1),
		region: [40, 24, 56, 40],
		min: 50,
	},
	{
		name: "a see-through mesh that shows both sides, with its triangles in another order",
		build: pbr((m) => void Object.assign(m, { alpha: 0.6, backFaceCulling: false, separateCullingPass: true })),
		change: (_, scene) => {
			const [mesh] = scene.meshes as Mesh[]; // the sphere
			const indices = [...mesh!.getIndices()!];
			// Cuts the indices into threes, so that reversing changes the order of the triangles
			// but not the corners within one: 0 1 2 3 4 5 becomes 3 4 5 0 1 2. Reversing the bare
			// numbers would also turn the triangles over and swap front and back.
			const triangles = Array.from({ length: indices.length / 3 }, (_, index) => indices.slice(index * 3, index * 3 + 3));
			// With back and front drawn in separate passes, a pixel of the ball gets one layer
			// from each, so the order within a pass must not show.
			mesh!.setIndices(triangles.reverse().flat());
		},
		max: 0.05,
	},
	{
		name: "edges of triangles",
		build: pbr((m) => void (m.unlit = true)),
		// Creating the plugin for the material is the whole change; nothing is assigned, so the
		// surface must notice the addition by itself.
		change: (material: PBRMaterial) => void new MeshDebugPlugin(material),
	},
];
