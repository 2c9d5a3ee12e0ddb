/*
 * Table of settings whose values come from a fixed list. `findAlike` builds each scene once, sets
 * the values one after the other on the same target, and reports pairs whose images differ by less
 * than 0.05 on average. A scene must therefore be arranged so that the listed values really show,
 * and values that rightly look the same are left out.
 */
import {
	AbstractMesh,
	BaseTexture,
	Camera,
	Constants,
	DefaultRenderingPipeline,
	type FreeCamera,
	Light,
	Material,
	Mesh,
	MeshBuilder,
	Scene,
	ShadowGenerator,
	StandardMaterial,
	Texture,
} from "../../index.ts";
import { checker, cube, loadedTexture, pbr, pointLight, pointLightAbove, shadow, standard, sunShadow, withSky } from "./things.page.ts";

/** A value that is one of a list. What means different things must look different. */
interface List {
	name: string;
	/**
	 * Gives the object from which `path` starts, which need not be a scene object.
	 */
	build(scene: Scene): object | Promise<object>;
	path: string;
	/**
	 * Set in this order on one scene, so what a value leaves behind can show in the next image.
	 */
	values: readonly unknown[];
}

/** A picture that lies on the surface several times. */
const repeated = standard(async (material, scene) => {
	// Coordinates run well past 0 to 1, where alone the wrapping modes differ.
	material.diffuseTexture = Object.assign(await loadedTexture(scene), { uScale: 5, uOffset: 0.3 });
});

export const lists: List[] = [
	{
		name: "transparency",
		build: pbr((material, scene) => {
			// The alpha of 150 lies between none and full. With only the extremes, testing and
			// blending would give the same picture.
			const albedoTexture = checker(scene, undefined, [0, 0, 0, 150]);
			Object.assign(material, { alpha: 0.5, albedoTexture, useAlphaFromAlbedoTexture: true });
		}),
		path: "transparencyMode",
		values: [Material.MATERIAL_OPAQUE, Material.MATERIAL_ALPHATEST, Material.MATERIAL_ALPHABLEND, Material.MATERIAL_ALPHATESTANDBLEND],
	},
	{
		name: "blending",
		build: standard((material, scene) => {
			// On black, adding and combining would look the same, since the background contributes
			// nothing to either. Three unequal channels also tell apart the modes that multiply or
			// subtract.
			scene.clearColor.set(0.2, 0.4, 0.6, 1);
			material.alpha = 0.3;
		}),
		path: "alphaMode",
		// Premultiplied colours look as combined ones.
		values: [
			Constants.ALPHA_DISABLE,
			Constants.ALPHA_ADD,
			Constants.ALPHA_COMBINE,
			Constants.ALPHA_SUBTRACT,
			Constants.ALPHA_MULTIPLY,
			Constants.ALPHA_MAXIMIZED,
			Constants.ALPHA_ONEONE,
			Constants.ALPHA_INTERPOLATE,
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
		name: "sampling",
		// Seen at a slant: the picture's pixels are larger than those of the image here, and smaller there.
		build: async (scene) => {
			// The first call is there to build the scene; `&&` merely passes on to the ground that
			// it made.
			const ground = sunShadow()(scene) && scene.getMeshByName("ground")!;
			const material = new StandardMaterial("far", scene);
			material.diffuseTexture = Object.assign(await loadedTexture(scene), { uScale: 20 });
			ground.material = material;
			return material;
		},
		path: "diffuseTexture._samplingMode",
		values: [Texture.NEAREST_SAMPLINGMODE, Texture.BILINEAR_SAMPLINGMODE, Texture.TRILINEAR_SAMPLINGMODE],
	},
	{
		name: "reflection of a flat picture",
		build: standard(async (material, scene) => void (material.reflectionTexture = await loadedTexture(scene))),
		path: "reflectionTexture.coordinatesMode",
		// Of a flat picture, the other modes show what "Cubic" or "Skybox" does.
		values: [
			BaseTexture.EXPLICIT_MODE,
			BaseTexture.SPHERICAL_MODE,
			BaseTexture.PLANAR_MODE,
			BaseTexture.CUBIC_MODE,
			BaseTexture.PROJECTION_MODE,
			BaseTexture.SKYBOX_MODE,
			BaseTexture.FIXED_EQUIRECTANGULAR_MIRRORED_MODE,
		],
	},
	{
		name: "unit of a lamp",
		// Luminance is light per area of the source, so the lamp needs a size for this unit to
		// mean something.
		build: (scene) => Object.assign(pointLight(scene), { radius: 0.4 }),
		path: "intensityMode",
		// Luminous intensity and illuminance, at one metre, are what "Automatic" means.
		values: [Light.INTENSITYMODE_AUTOMATIC, Light.INTENSITYMODE_LUMINOUSPOWER, Light.INTENSITYMODE_LUMINANCE],
	},
	{
		name: "fog",
		build: (scene) => {
			sunShadow()(scene);
			// Numbers for all modes are set beforehand: density serves the exponential ones, start
			// and end the linear one. Only the mode then changes.
			return Object.assign(scene, { fogDensity: 0.1, fogStart: 4, fogEnd: 20 });
		},
		path: "fogMode",
		values: [Scene.FOGMODE_NONE, Scene.FOGMODE_EXP, Scene.FOGMODE_EXP2, Scene.FOGMODE_LINEAR],
	},
	{
		name: "tone mapping",
		build: withSky((material) => void Object.assign(material.imageProcessingConfiguration, { toneMappingEnabled: true, exposure: 3 })),
		path: "imageProcessingConfiguration.toneMappingType",
		values: [0, 1, 2, 3],
	},
	{ name: "shadow filter of a sun", build: sunShadow(), path: "_filter", values: ["none", "percentageCloser", "contactHardening"] },
	{ name: "shadow filter of a lamp", build: shadow(pointLightAbove), path: "_filter", values: ["none", "poisson"] },
	{
		name: "quality of soft shadows",
		build: sunShadow((generator) => {
			// The quality only matters with this filter on. A map of 16 pixels makes its pixels so
			// coarse that the width of the filter shows.
			generator.usePercentageCloserFiltering = true;
			generator.getShadowMap()!.resize(16);
		}),
		path: "filteringQuality",
		values: [ShadowGenerator.QUALITY_LOW, ShadowGenerator.QUALITY_MEDIUM, ShadowGenerator.QUALITY_HIGH],
	},
	{
		name: "billboard",
		build: (scene) => {
			const box = cube(scene);
			// The camera is rolled so that a box that follows it fully stands differently from one
			// that turns about a single axis.
			(scene.activeCamera as FreeCamera).rotation.z = 0.4; // made by `cube`
			return box;
		},
		path: "billboardMode",
		values: [
			AbstractMesh.BILLBOARDMODE_NONE,
			AbstractMesh.BILLBOARDMODE_ALL,
			AbstractMesh.BILLBOARDMODE_X,
			AbstractMesh.BILLBOARDMODE_Y,
			AbstractMesh.BILLBOARDMODE_Z,
		],
	},
	{
		name: "side of a shape",
		build: (scene) => {
			let box = cube(scene);
			// The side is fixed when a box is made, so the target is a stand-alone object whose
			// setter disposes the box and makes another. `box` is reassigned for the next value to
			// find it.
			return {
				set side(sideOrientation: number) {
					box.dispose();
					box = MeshBuilder.CreateBox("cube", { size: 1.2, sideOrientation }, scene);
				},
			};
		},
		path: "side",
		values: [Mesh.FRONTSIDE, Mesh.BACKSIDE],
	},
	{
		name: "camera",
		build: (scene) => {
			cube(scene);
			// 4 units wide and 3 high, the proportions of the 96 by 72 image, so the box isn't
			// distorted. The bounds have no effect until the mode becomes orthographic.
			return Object.assign(scene.activeCamera!, { orthoLeft: -2, orthoRight: 2, orthoTop: 1.5, orthoBottom: -1.5 });
		},
		path: "mode",
		values: [Camera.PERSPECTIVE_CAMERA, Camera.ORTHOGRAPHIC_CAMERA],
	},
	{
		name: "blur of a lens",
		build: (scene) => {
			cube(scene);
			const pipeline = new DefaultRenderingPipeline("DefaultRenderingPipeline", true, scene, scene.cameras);
			// A wide-open lens focused far behind the box blurs it strongly; with a weak blur the
			// levels could hardly be told apart.
			Object.assign(pipeline.depthOfField, { lensSize: 60, focalLength: 50, fStop: 0.1, focusDistance: 1000 });
			return Object.assign(pipeline, { depthOfFieldEnabled: true });
		},
		path: "depthOfFieldBlurLevel",
		values: [0, 1, 2],
	},
];
