import { BaseTexture, Constants, Light, Material, Scene, Texture } from "../../index.ts";
import { checker, loadedTexture, pbr, pointLight, standard, sunShadow, withSky } from "./things.page.ts";

/** A value that is one of a list. What means different things must look different. */
interface List {
	name: string;
	build(scene: Scene): object | Promise<object>;
	path: string;
	values: readonly unknown[];
}

/** A picture that lies on the surface several times. */
const repeated = standard(async (material, scene) => {
	material.diffuseTexture = Object.assign(await loadedTexture(scene), { uScale: 5, uOffset: 0.3 });
});

export const lists: List[] = [
	{
		name: "transparency",
		build: pbr((m, scene) => void Object.assign(m, { alpha: 0.5, albedoTexture: checker(scene), useAlphaFromAlbedoTexture: true })),
		path: "transparencyMode",
		values: [Material.MATERIAL_OPAQUE, Material.MATERIAL_ALPHATEST, Material.MATERIAL_ALPHABLEND],
	},
	{
		name: "blending",
		build: standard((material, scene) => {
			scene.clearColor.set(0.2, 0.4, 0.6, 1);
			material.alpha = 0.5;
		}),
		path: "alphaMode",
		values: [
			Constants.ALPHA_ADD,
			Constants.ALPHA_COMBINE,
			Constants.ALPHA_SUBTRACT,
			Constants.ALPHA_MULTIPLY,
			Constants.ALPHA_MAXIMIZED,
			Constants.ALPHA_SCREENMODE,
		],
	},
	{
		name: "wrapping",
		build: repeated,
		path: "diffuseTexture.wrapU",
		values: [Texture.WRAP_ADDRESSMODE, Texture.CLAMP_ADDRESSMODE, Texture.MIRROR_ADDRESSMODE],
	},
	{
		name: "reflection of a flat picture",
		build: standard(async (material, scene) => void (material.reflectionTexture = await loadedTexture(scene))),
		path: "reflectionTexture.coordinatesMode",
		values: [BaseTexture.EXPLICIT_MODE, BaseTexture.SPHERICAL_MODE, BaseTexture.PLANAR_MODE, BaseTexture.PROJECTION_MODE],
	},
	{
		name: "unit of a lamp",
		build: (scene) => Object.assign(pointLight(scene), { radius: 0.4 }),
		path: "intensityMode",
		values: [Light.INTENSITYMODE_AUTOMATIC, Light.INTENSITYMODE_LUMINOUSPOWER, Light.INTENSITYMODE_LUMINANCE],
	},
	{
		name: "fog",
		build: (scene) => {
			sunShadow()(scene);
			return Object.assign(scene, { fogDensity: 0.1, fogStart: 4, fogEnd: 20 });
		},
		path: "fogMode",
		values: [Scene.FOGMODE_NONE, Scene.FOGMODE_EXP, Scene.FOGMODE_EXP2, Scene.FOGMODE_LINEAR],
	},
	{
		name: "tone mapping",
		build: withSky((material) => void Object.assign(material.imageProcessingConfiguration, { toneMappingEnabled: true, exposure: 3 })),
		path: "imageProcessingConfiguration.toneMappingType",
		values: [0, 1, 2],
	},
];
