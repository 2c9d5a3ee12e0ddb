/*
 * Lists picture cases for settings of a whole scene: fog, surroundings, cameras, depth, and layers
 * or pipelines drawn over it. `build` prepares a scene and returns what `path` is resolved
 * against; where a callback makes the change, it often ignores that object and works on the scene.
 * Cases with a second scene draw it after the first and dispose it together with the first.
 */
import {
	ArcRotateCamera,
	Color3,
	Color4,
	Constants,
	DefaultRenderingPipeline,
	type Mesh,
	MeshBuilder,
	Plane,
	Scene,
	SelectionOutlineLayer,
	StandardMaterial,
	Vector3,
	Viewport,
} from "../../index.ts";
import { type Case, imageSize } from "./case.page.ts";
import { checker, cube, look, pbr, red, sphere, standard, sunShadow, withSky } from "./things.page.ts";

export const scenes: Case[] = [
	...(
		[
			["forceWireframe", true],
			["lightsEnabled", false],
			["shadowsEnabled", false],
			["clearColor.r", 1],
			["fogEnabled", false],
			["fogMode", Scene.FOGMODE_EXP2],
			["fogColor.r", 1],
			["fogDensity", 0.5],
			["clipPlane", new Plane(1, 0, 0, 0)],
		] as const
	).map(([path, to]) => ({
		name: `scene ${path}`,
		// Fog is already on, so the fog cases have something to alter; at density 0.1 about 37% of
		// a surface 10 units away shows through. `Object.assign` returns the scene, where the
		// paths start.
		build: (scene: Scene) => {
			sunShadow()(scene);
			return Object.assign(scene, { fogMode: Scene.FOGMODE_EXP, fogDensity: 0.1 });
		},
		path,
		to,
		min: 0.5,
	})),
	...(["ALPHA_ADD", "ALPHA_ONEONE", "ALPHA_SUBTRACT", "ALPHA_MAXIMIZED", "ALPHA_SCREENMODE", "ALPHA_MULTIPLY"] as const).map((mode) => ({
		name: `deep fog leaves nothing of what is blended with ${mode}`,
		build: async (scene: Scene) => {
			const material = await standard((material) => void Object.assign(material, { alpha: 0.8, alphaMode: Constants[mode] }))(scene);
			// At density 10, a surface one unit away keeps only about 0.005% of its own colour.
			// Hiding the mesh must therefore make next to no difference.
			Object.assign(scene, { fogMode: Scene.FOGMODE_EXP, fogDensity: 10, clearColor: new Color4(0.4, 0.4, 0.4, 1) });
			return material;
		},
		change: (_: never, scene: Scene) => void scene.meshes[0]!.setEnabled(false),
		max: 0.5,
	})),
	{
		name: "scene texturesEnabled",
		build: pbr((m, scene) => void (m.albedoTexture = checker(scene))),
		change: (_, scene) => void (scene.texturesEnabled = false),
	},
	{
		name: "the surroundings light a scene whatever the mode of their picture is",
		build: withSky(),
		change: (_, scene) => void (scene.environmentTexture!.coordinatesMode = 5),
		max: 0.01,
	},
	{ name: "scene environmentIntensity", build: withSky(), change: (_, scene) => void (scene.environmentIntensity = 0) },
	{
		name: "no fog lies before the sky",
		build: async (scene) => {
			const sky = await withSky()(scene);
			scene.createDefaultSkybox(scene.environmentTexture!, { size: 100 });
			// The sky's sides are 50 from its centre, well beyond the end of the fog at 30. If fog
			// applied to the sky, it would cover it fully.
			Object.assign(scene, { fogMode: Scene.FOGMODE_LINEAR, fogStart: 20, fogEnd: 30 });
			return sky;
		},
		change: (_, scene) => void (scene.fogEnabled = false),
		max: 0.01,
	},
	{
		name: "a scene in the corner leaves the rest as it is",
		build: cube,
		change: (_, scene) => {
			const cornerScene = new Scene(scene.getEngine());
			// Clearing would wipe out the picture that the first scene has just drawn.
			cornerScene.autoClear = false;
			// Has to come before the viewport is set: a new scene has no camera until this helper
			// gives it one.
			sphere(cornerScene);
			cornerScene.activeCamera!.viewport = new Viewport(0, 0, 0.25, 0.25);
			scene.onAfterRenderObservable.addOnce(() => cornerScene.render());
			scene.onDisposeObservable.addOnce(() => cornerScene.dispose());
		},
		region: [24, 0, imageSize.width, imageSize.height],
		max: 0,
	},
	{
		name: "what moves has smooth edges",
		build: (scene) => {
			const mesh = sphere(scene);
			new DefaultRenderingPipeline("DefaultRenderingPipeline", true, scene, scene.cameras).samples = 4;
			return mesh;
		},
		path: "position.x",
		to: 0.5,
	},
	{
		name: "under another scene, what moves leaves nothing behind",
		build: (scene) => {
			const over = new Scene(scene.getEngine());
			over.autoClear = false;
			// Lifted by 5, away from the sphere whose movement is tested.
			cube(over).position.y = 5;
			scene.onAfterRenderObservable.add(() => over.render());
			scene.onDisposeObservable.addOnce(() => over.dispose());
			return sphere(scene);
		},
		path: "position.x",
		to: 0.5,
		region: [22, 30, 32, 42],
		min: 20,
	},
	{
		name: "logarithmic depth",
		// Near and far plane differ by a factor of a billion, which leaves ordinary depth little
		// precision 5000 units away. The sheets cross in the middle, and at their edges, 1000
		// units out, they are only about 10 apart.
		build: (scene) => {
			const camera = look(scene, new Vector3(0, 0, -5000));
			[camera.minZ, camera.maxZ] = [0.001, 1_000_000];
			// Each is in front on one side.
			for (const rotation of [0, 0.01]) {
				const material = new StandardMaterial("sheet", scene);
				material.emissiveColor = rotation > 0 ? red : new Color3(0, 1, 0);
				const sheet = MeshBuilder.CreatePlane("sheet", { size: 2000 }, scene);
				sheet.rotation.y = rotation;
				sheet.material = material;
			}
			// The last material made is the red one, of the turned sheet.
			return scene.materials.at(-1)!;
		},
		path: "useLogarithmicDepth",
		to: true,
	},
	{
		name: "selection outline",
		build: sphere,
		change: (mesh: Mesh, scene) => new SelectionOutlineLayer("outline", scene).addSelection(mesh),
	},
	{
		name: "other camera",
		build: cube,
		change: (_, scene) => void (scene.activeCamera = new ArcRotateCamera("orbit", 1, 1, 5, Vector3.Zero(), scene)),
	},
];
