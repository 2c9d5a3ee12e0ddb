import type { Camera, PlainRecord, Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { restoreMissingReferences } from "../missing-references.ts";

/** Keys that only reading knows: what a new scene asks for, and groups that have files of their own now. */
const droppedKeys = ["newScene", "animationGroups"];

/** What config.json holds: all that belongs to the scene as a whole. `loaded` is what it held before. */
export function serializeSceneSettings(editor: EditorWindow, scene: Scene, loaded: PlainRecord): PlainRecord {
	const { preview } = editor.layout;
	const { environmentTexture, metadata } = scene;
	const settings: PlainRecord = {
		clearColor: scene.clearColor.asArray(),
		ambientColor: scene.ambientColor.asArray(),
		environment: {
			iblIntensity: scene.iblIntensity,
			environmentIntensity: scene.environmentIntensity,
			...(environmentTexture && { environmentTexture: { ...environmentTexture.serialize(), url: environmentTexture.name } }),
		},
		fog: {
			fogEnabled: scene.fogEnabled,
			fogMode: scene.fogMode,
			fogStart: scene.fogStart,
			fogEnd: scene.fogEnd,
			fogDensity: scene.fogDensity,
			fogColor: scene.fogColor.asArray(),
		},
		// Physics and the effects of cameras have no classes yet: what was read is written back.
		physics: loaded.physics ?? {},
		volumetricLightingRenderingPipelineConfiguration: loaded.volumetricLightingRenderingPipelineConfiguration ?? null,
		rendering: getRenderingEntries(scene.cameras, loaded.rendering),
		metadata: metadata ?? null,
	};
	if (preview.camera) {
		const { uniqueId: _, ...editorCamera } = preview.camera.serialize();
		settings.editorCamera = editorCamera;
	}
	settings.animations = scene.animations.map((animation) => animation.serialize());
	const container = preview.clusteredLightContainer;
	if (container) {
		const { maxRange, depthSlices, verticalTiles, horizontalTiles } = container;
		settings.clusteredLight = { maxRange, depthSlices, verticalTiles, horizontalTiles, lights: container.lights.map((light) => light.id) };
		restoreMissingReferences(container, settings.clusteredLight);
	}

	const others = Object.entries(loaded).filter(([key]) => !(key in settings) && !droppedKeys.includes(key));
	return { ...settings, ...Object.fromEntries(others) };
}

/** One for each camera. Those that were there keep their places: a load brings the cameras in another order. */
function getRenderingEntries(cameras: Camera[], stored: unknown): PlainRecord[] {
	const former: PlainRecord[] = Array.isArray(stored) ? stored.filter((entry) => entry?.cameraId) : [];
	const ids = new Set(cameras.map((camera) => camera.id));
	const known = new Set(former.map((entry) => entry.cameraId));
	const added = cameras.filter((camera) => !known.has(camera.id)).map((camera) => ({ cameraId: camera.id }));
	return [...former.filter((entry) => ids.has(entry.cameraId)), ...added];
}
