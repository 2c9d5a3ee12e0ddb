import { Animation, Camera, Color3, Color4, type PlainRecord, type Scene, Texture } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isEditorCamera } from "../../tools/guards/nodes.ts";
import { getMovedPath } from "../assets-cache.ts";
import { getRootUrl, type SceneReaderOptions } from "./options.ts";

const fogValues = ["fogEnabled", "fogMode", "fogStart", "fogEnd", "fogDensity"] as const;

/** Applies what config.json says of the scene as a whole. What it leaves out stays as it is. */
export function applySceneSettings(editor: EditorWindow, scene: Scene, settings: PlainRecord, options: SceneReaderOptions): void {
	scene.metadata = settings.metadata ?? null;
	if (settings.editorCamera) {
		replaceEditorCamera(editor, scene, settings.editorCamera);
	}

	const { environment = {}, fog = {} } = settings;
	scene.iblIntensity = environment.iblIntensity ?? 1;
	scene.environmentIntensity = environment.environmentIntensity ?? scene.environmentIntensity;
	if (environment.environmentTexture) {
		const { name, url } = environment.environmentTexture;
		const record = { ...environment.environmentTexture, name: getMovedPath(name), url: getMovedPath(url) };
		scene.environmentTexture = Texture.Parse(record, scene, getRootUrl(options));
	}
	for (const name of fogValues) {
		scene[name] = (fog[name] ?? scene[name]) as never; // the same value of the same scene class
	}
	scene.fogColor = fog.fogColor ? Color3.FromArray(fog.fogColor) : scene.fogColor;
	scene.clearColor = settings.clearColor ? Color4.FromArray(settings.clearColor) : scene.clearColor;
	scene.ambientColor = settings.ambientColor ? Color3.FromArray(settings.ambientColor) : scene.ambientColor;
	scene.animations = (settings.animations ?? []).map((animation: PlainRecord) => Animation.Parse(animation));
}

/** The user goes on from where the scene was left, with the keys of today. */
function replaceEditorCamera(editor: EditorWindow, scene: Scene, record: PlainRecord) {
	const { preview } = editor.layout;
	const camera = Camera.Parse(record, scene);
	if (!isEditorCamera(camera)) {
		camera?.dispose();
		return;
	}
	preview.camera?.dispose();
	preview.camera = camera;
	scene.activeCamera = camera;
	camera.attachControl(true);
	camera.configureFromPreferences();
}
