/*
 * Opens environments, materials and models in a viewer with a scene of its own. Each function
 * hands `openViewer` a callback that fills the scene; what it throws is shown to the user in place
 * of the view. Materials and models are lit with the environment of the edited scene, and without
 * a root URL for the project's assets their scene stays empty.
 */
import { files } from "desktop-shell/page";
import { ArcRotateCamera, CubeTexture, HDRCubeTexture, PBRMaterial, type PlainRecord, type Scene, Texture, Vector3 } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { createSphere, lightAssetScene, parseMaterial, showModel } from "../../loader/thumbnails/asset-scene.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { isAsset } from "../index.ts";
import { openViewer } from "./viewer.tsx";

/** Orbits a sphere of 100. */
function createCamera(scene: Scene): void {
	// Starts level with the centre, at a distance of 150 that lies between the two limits below.
	const camera = new ArcRotateCamera("camera", Math.PI / 2, Math.PI / 2, 150, Vector3.Zero(), scene);
	camera.lowerRadiusLimit = 75;
	camera.upperRadiusLimit = 200;
	scene.activeCamera = camera;
	camera.attachControl(true);
}

/** How the environment map of the edited scene is stored. */
const getEnvironmentRecord = ({ layout: { preview } }: EditorWindow): PlainRecord | null =>
	preview.scene?.environmentTexture?.serialize() ?? null;

/** Shows an environment in a metal sphere. */
export function openEnvViewer(absolutePath: string): void {
	openViewer(absolutePath, async (scene) => {
		createCamera(scene);
		// A panorama is a single flat picture that has to be turned into the six sides of a cube,
		// here 512 pixels wide. Other files are loaded as cubes already.
		const texture = isAsset(absolutePath, "panorama", "exr")
			? new HDRCubeTexture(absolutePath, scene, 512)
			: new CubeTexture(absolutePath, scene);
		texture.coordinatesMode = Texture.CUBIC_MODE;
		const material = new PBRMaterial("material", scene);
		// Fully metallic and perfectly smooth, the sphere acts as a mirror, so what shows on it is
		// the environment.
		material.metallic = 1;
		material.roughness = 0;
		material.reflectionTexture = texture;
		createSphere(scene).material = material;
		await scene.whenReadyAsync();
		// A texture that fails to load keeps its message to itself. Without this, the user would
		// see a sphere with no reflection and no reason.
		if (texture.errorMessage) {
			throw new Error(texture.errorMessage);
		}
	});
}

export function openMaterialViewer(editor: EditorWindow, absolutePath: string): void {
	const fill = async (scene: Scene) => {
		const rootUrl = getProjectAssetsRootUrl();
		if (rootUrl) {
			createCamera(scene);
			lightAssetScene(scene, getEnvironmentRecord(editor), rootUrl);
			const sphere = createSphere(scene);
			const record = await files.readJson<PlainRecord>(absolutePath);
			// The view may have been closed while the file was read, and its scene is disposed
			// then.
			if (!scene.isDisposed) {
				sphere.material = parseMaterial(scene, record, rootUrl);
			}
		}
	};
	openViewer(absolutePath, fill, "To edit this material, select an object that uses it: the inspector shows its settings.");
}

export interface ModelViewerOptions {
	/** A material file: all of the model uses it. */
	overrideMaterialAbsolutePath?: string;
}

export function openModelViewer(editor: EditorWindow, absolutePath: string, options: ModelViewerOptions = {}): void {
	openViewer(absolutePath, async (scene, tell) => {
		const rootUrl = getProjectAssetsRootUrl();
		if (rootUrl) {
			const materialPath = options.overrideMaterialAbsolutePath;
			const material = materialPath ? await files.readJson<PlainRecord>(materialPath) : null;
			lightAssetScene(scene, getEnvironmentRecord(editor), rootUrl);
			await showModel(scene, absolutePath, material, rootUrl, {
				// The total is 0 if the size isn't known, and dividing by it would give no usable
				// number. With 30 of 120 loaded, `tell` gets 0.25.
				onProgress: ({ loaded, total }) => total > 0 && tell(loaded / total),
			});
			// Repeats the first animation; a model without any has no first group.
			scene.animationGroups[0]?.start(true);
		}
	});
}
