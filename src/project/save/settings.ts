import type { Camera, PlainRecord, Scene } from "korvale";
import { findEffect, lightScatteringKind } from "korvale-editor-tools";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { restoreMissingReferences } from "../../kinds/files/missing-references.ts";
import { serializeCameraEffects } from "../../tools/rendering/index.ts";
import { serializeVolumetricLighting } from "../../tools/rendering/volumetric-lighting.ts";
import { keepOwn, listOwn } from "../../tools/scene/contents.ts";
import { getGameCamera } from "../../tools/scene/game-camera.ts";
import { getObjectPath } from "../../tools/scene/object-path.ts";
import { cloneJSObject } from "../../tools/tools.ts";
import { serializeSceneFields } from "../scene-fields.ts";

export const settingsName = "config.json";

/** From where the user looks at the scene. Undefined where nobody does, as when a game is packed. */
export function serializeEditorCamera({ layout }: EditorWindow): PlainRecord | undefined {
	if (!layout.preview.camera) {
		return undefined;
	}
	const { uniqueId: _, metadata, ...record } = layout.preview.camera.serialize();
	// `isNodeLocked` leaves an empty record on the camera.
	const hasMetadata = metadata && Object.keys(metadata).length > 0;
	return hasMetadata ? { ...record, metadata } : record;
}

/** What the scene as a whole says for config.json. */
export function serializeSceneSettings(editor: EditorWindow, scene: Scene): PlainRecord {
	const { preview } = editor.layout;
	const { metadata } = scene;
	const physicsEngine = scene.getPhysicsEngine();
	const settings: PlainRecord = {
		...serializeSceneFields(scene),
		physics: physicsEngine ? { gravity: physicsEngine.gravity.asArray() } : {},
		volumetricLightingRenderingPipelineConfiguration: serializeVolumetricLighting(scene),
		rendering: listOwn(scene, "cameras").map(describeEffects),
		// Compared later with what it will be then.
		metadata: metadata ? cloneJSObject(metadata) : null,
	};
	const editorCamera = serializeEditorCamera(editor);
	if (editorCamera) {
		settings["editorCamera"] = editorCamera;
	}
	settings["gameCamera"] = getGameCamera(scene)?.id ?? null;
	settings.animations = scene.animations.map((animation) => animation.serialize());
	const container = preview.clusteredLightContainer;
	if (container) {
		const lights = keepOwn(container.lights);
		const { maxRange, depthSlices, verticalTiles, horizontalTiles } = container;
		settings.clusteredLight = { maxRange, depthSlices, verticalTiles, horizontalTiles, lights: lights.map(({ id }) => id) };
		restoreMissingReferences(container, settings.clusteredLight);
	}
	return settings;
}

/** Rays can begin at a mesh that a link shows. An effect that is off is no more than one that never was. */
function describeEffects(camera: Camera): PlainRecord {
	const entry = Object.fromEntries(Object.entries(serializeCameraEffects(camera)).filter(([, value]) => value !== null));
	const mesh = findEffect(lightScatteringKind, camera)?.mesh;
	const { key } = lightScatteringKind;
	return mesh ? { ...entry, [key]: { ...entry[key], meshId: getObjectPath(mesh) } } : entry;
}
