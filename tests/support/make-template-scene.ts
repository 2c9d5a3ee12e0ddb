import { mkdir, rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import {
	Color3,
	Color4,
	type DirectionalLight,
	type FreeCamera,
	type Mesh,
	PBRMaterial,
	type Scene,
	TonemappingOperator,
	Vector3,
} from "korvale";
import type { EditorWindow } from "../../src/editor/editor-window.ts";
import { addHemisphericLight } from "../../src/kinds/light.ts";
import { addPrimitive } from "../../src/kinds/mesh/primitives.ts";
import { createNewSceneDefaultNodes } from "../../src/project/load/default-nodes.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { createSceneEditor } from "./scene-editor.ts";

/** The scene with which every new project begins: what a new scene has and a little more, and a script that rotates the box. */
export async function makeTemplateScene(folder: string): Promise<void> {
	const project = resolve(folder);
	const scenePath = join(project, "assets/example.scene");
	await rm(scenePath, { recursive: true, force: true });
	await mkdir(scenePath, { recursive: true });

	const { editor, scene, lines } = createSceneEditor();
	const camera = editor.layout.preview.camera!;
	camera.position.set(350, 230, -470);
	camera.setTarget(new Vector3(0, 55, 0));
	createNewSceneDefaultNodes(editor);
	aim(scene);
	furnish(editor, scene);
	light(editor, scene);
	if (!(await saveScene(editor, project, scenePath))) {
		throw new Error(lines.join("\n"));
	}
}

/** Nearly as in any new scene, but the inspector shows whole angles. */
function aim(scene: Scene) {
	const camera = scene.getCameraByName("New Free Camera") as FreeCamera;
	camera.rotation.set((7 * Math.PI) / 180, -Math.PI / 4, 0);
}

/** These materials are lit this much brighter than what users add: that is plain, and must not burn out. */
const exposure = 1.6;

/** A material that bright light doesn't burn out. */
function paint(scene: Scene, name: string, color: string, roughness: number): PBRMaterial {
	const material = new PBRMaterial(name, scene);
	material.id = name;
	material.albedoColor = Color3.FromHexString(color).toLinearSpace();
	material.metallic = 0;
	material.roughness = roughness;
	material.imageProcessingConfiguration.exposure = exposure;
	material.imageProcessingConfiguration.toneMappingEnabled = true;
	material.imageProcessingConfiguration.toneMappingType = TonemappingOperator.Photographic;
	return material;
}

/**
 * A few solids on a round stage, with no more triangles than their outlines need: every new game loads them before its first
 * picture. The box rotates: that is what its script is there to show.
 */
function furnish(editor: EditorWindow, scene: Scene) {
	scene.getMeshByName("ground")!.dispose();
	const add = (name: string, mesh: Mesh, [x, y, z]: [number, number, number], material: PBRMaterial) => {
		mesh.name = name;
		mesh.position.set(x, y, z);
		mesh.material = material;
	};
	add(
		"ground",
		addPrimitive("Ground", "ground", { width: 8000, height: 8000, subdivisions: 1 })(editor),
		[0, 0, 0],
		paint(scene, "ground", "#b9bec6", 1),
	);
	const stage = addPrimitive("Cylinder", "stage", { height: 12, diameterTop: 440, diameterBottom: 440, tessellation: 96, subdivisions: 1 });
	add("stage", stage(editor), [0, 6, 0], paint(scene, "stage", "#e8e6e1", 0.8));
	add(
		"sphere",
		addPrimitive("Sphere", "sphere", { diameter: 90, segments: 18 })(editor),
		[-115, 57, -85],
		paint(scene, "sphere", "#e9b23c", 0.4),
	);
	const cone = addPrimitive("Cylinder", "cone", { height: 130, diameterTop: 0, diameterBottom: 90, tessellation: 64, subdivisions: 1 });
	add("cone", cone(editor), [120, 77, 70], paint(scene, "cone", "#d8664b", 0.5));

	const box = scene.getMeshByName("box")!;
	box.position.set(-15, 62, 15);
	box.material = paint(scene, "box", "#2f7f92", 0.45);
	box.metadata = { ...box.metadata, scripts: [{ key: "scripts/turn.ts", enabled: true }] };
}

/** The sun from the side, and a sky that fills its shadows. New scenes take over what is set here, so there is no fog: it would hide large levels. */
function light(editor: EditorWindow, scene: Scene) {
	const sun = scene.getLightByName("sun") as DirectionalLight;
	sun.direction = new Vector3(-0.45, -0.81, 0.37);
	sun.intensity = 0.75;
	const shadows = sun.getShadowGenerator()!;
	shadows.usePercentageCloserFiltering = true;
	shadows.normalBias = 0.02;
	const sky = addHemisphericLight(editor);
	sky.name = "sky";
	sky.intensity = 0.22;
	sky.groundColor = new Color3(0.5, 0.48, 0.45);
	scene.clearColor = new Color4(0.66, 0.71, 0.76, 1);
}
