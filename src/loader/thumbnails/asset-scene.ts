import {
	type ArcRotateCamera,
	type AssetContainer,
	Color3,
	type CustomMaterial,
	HemisphericLight,
	Material,
	type Mesh,
	MeshBuilder,
	type PlainRecord,
	type Scene,
	Texture,
	TonemappingOperator,
	Vector3,
} from "korvale";
import { isMesh } from "../../tools/guards/nodes.ts";
import { type ReadingHooks, readModel } from "../read-model.ts";

// Scenes that show one asset: in the page for viewers, in a worker for thumbnails.

/** The environment map of the edited scene, and a light, because some kinds of materials ignore environment maps. */
export function lightAssetScene(scene: Scene, environment: PlainRecord | null, rootUrl: string): void {
	scene.environmentTexture = environment && Texture.Parse(environment, scene, rootUrl);
	new HemisphericLight("light", Vector3.Up(), scene);
}

/** As large as new meshes in scenes, because waves and the like are measured in the scene's units. */
export function createSphere(scene: Scene): Mesh {
	return MeshBuilder.CreateSphere("sphere", { diameter: 100, segments: 32 }, scene);
}

export function parseMaterial(scene: Scene, record: PlainRecord, rootUrl: string): Material {
	const material = Material.Parse(record, scene, rootUrl);
	if (!material) {
		throw new Error("it contains no known kind of material");
	}
	return material;
}

/**
 * A neutral grey room, a light beside the camera that casts soft shadows, and little ambient light. White models stand out
 * against the ground, and nothing is overexposed.
 */
function lightStudio(scene: Scene): void {
	scene.createDefaultEnvironment({ color: new Color3(0.13, 0.135, 0.145) });
	const around = scene.lights[0] as HemisphericLight; // created before the model, which may contain lights
	const light = scene.lights.at(-1)!; // created above
	around.intensity = 0.45;
	around.groundColor = new Color3(0.35, 0.35, 0.35);
	light.intensity = 1.6;
	for (const material of scene.materials as CustomMaterial[]) {
		if (material.imageProcessingConfiguration) {
			material.imageProcessingConfiguration.toneMappingEnabled = true;
			material.imageProcessingConfiguration.toneMappingType = TonemappingOperator.Photographic;
		}
	}
}

/** Puts the model into the scene, with `material` if there is one, and a camera and a room around it. */
export async function showModel(
	scene: Scene,
	path: string,
	material: PlainRecord | null,
	rootUrl: string,
	hooks?: ReadingHooks,
): Promise<AssetContainer> {
	const model = await readModel(scene, path, hooks);
	model.addAllToScene();
	if (material) {
		const override = parseMaterial(scene, material, rootUrl);
		for (const mesh of scene.meshes.filter(isMesh)) {
			mesh.material = override;
		}
	}
	for (const mesh of model.meshes) {
		// Bones can move a model far from where its vertices are stored.
		mesh.refreshBoundingInfo({ applySkeleton: true, applyMorph: true });
	}
	scene.createDefaultCameraAndLight();
	lightStudio(scene);
	const camera = scene.activeCamera as ArcRotateCamera; // created above
	camera.alpha = -0.666 * Math.PI;
	camera.beta = 0.35 * Math.PI;
	camera.angularSensibilityX = camera.angularSensibilityY = 500;
	return model;
}
