import type { Camera, PlainRecord, Scene } from "korvale";
import { findEffect, lightScatteringKind, serializeClusterSettings } from "korvale-editor-tools";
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

/** The editor's camera. Undefined without a viewport, for instance when a game is packed. */
export function serializeEditorCamera({ layout }: EditorWindow): PlainRecord | undefined {
	if (!layout.preview.camera) {
		return undefined;
	}
	const { uniqueId: _, metadata, ...record } = layout.preview.camera.serialize();
	// `isNodeLocked` leaves an empty record on the camera.
	const hasMetadata = metadata && Object.keys(metadata).length > 0;
	return hasMetadata ? { ...record, metadata } : record;
}

/** The content of config.json: everything about the scene as a whole. */
export function serializeSceneSettings(editor: EditorWindow, scene: Scene): PlainRecord {
	const { preview } = editor.layout;
	const { metadata } = scene;
	const physicsEngine = scene.getPhysicsEngine();
	const settings: PlainRecord = {
		...serializeSceneFields(scene),
		physics: physicsEngine ? { gravity: physicsEngine.gravity.asArray() } : {},
		volumetricLightingRenderingPipelineConfiguration: serializeVolumetricLighting(scene),
		rendering: listOwn(scene, "cameras").map(describeEffects),
		// A copy, since it is compared with later values.
		metadata: metadata ? cloneJSObject(metadata) : null,
	};
	const editorCamera = serializeEditorCamera(editor);
	if (editorCamera) {
		settings.editorCamera = editorCamera;
	}
	settings.gameCamera = getGameCamera(scene)?.id ?? null;
	settings.animations = scene.animations.map((animation) => animation.serialize());
	const container = preview.clusteredLightContainer;
	if (container) {
		const lights = keepOwn(container.lights);
		settings.clusteredLight = { ...serializeClusterSettings(container), lights: lights.map(({ id }) => id) };
		restoreMissingReferences(container, settings.clusteredLight);
	}
	return settings;
}

/** The effects of a camera, without disabled ones. Light scattering can refer to a mesh of a linked scene. */
function describeEffects(camera: Camera): PlainRecord {
	const entry = Object.fromEntries(Object.entries(serializeCameraEffects(camera)).filter(([, value]) => value !== null));
	const mesh = findEffect(lightScatteringKind, camera)?.mesh;
	const { key } = lightScatteringKind;
	return mesh ? { ...entry, [key]: { ...entry[key], meshId: getObjectPath(mesh) } } : entry;
}
