import type { Camera, PlainRecord, Scene } from "korvale";
import { findEffect, lightScatteringKind } from "korvale-editor-tools";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { restoreMissingReferences } from "../../kinds/files/missing-references.ts";
import { joinList, sortInto } from "../../kinds/files/unordered-lists.ts";
import { addMissingKeys, isRecord, keepUnread } from "../../kinds/files/unread-values.ts";
import { serializeCameraEffects } from "../../tools/rendering/index.ts";
import { serializeVolumetricLighting } from "../../tools/rendering/volumetric-lighting.ts";
import { keepOwn, listOwn } from "../../tools/scene/contents.ts";
import { getGameCamera } from "../../tools/scene/game-camera.ts";
import { getObjectPath } from "../../tools/scene/object-path.ts";
import { cloneJSObject } from "../../tools/tools.ts";
import { serializeSceneFields } from "../scene-fields.ts";
import type { SceneFiles } from "../scene-files.ts";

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
	const gameCamera = getGameCamera(scene);
	if (gameCamera) {
		settings.gameCamera = gameCamera.id;
	}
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

/** Rays can begin at a mesh that a link shows. */
function describeEffects(camera: Camera): PlainRecord {
	const entry = serializeCameraEffects(camera);
	const mesh = findEffect(lightScatteringKind, camera)?.mesh;
	const { key } = lightScatteringKind;
	return mesh ? { ...entry, [key]: { ...entry[key], meshId: getObjectPath(mesh) } } : entry;
}

/** Joins the scene's settings with what config.json holds beside them. */
export function joinSceneSettings(now: PlainRecord, { stored, before }: SceneFiles["settings"]): PlainRecord {
	// The view that a file has stays in it, wherever the user looks from now: effects know the camera by the id in there.
	const { editorCamera } = now;
	const settingsBefore = { ...now, ...before, ...(editorCamera && { editorCamera }) };
	const joined = keepUnread(addMissingKeys(stored, now), settingsBefore, now) as PlainRecord; // merging records gives a record
	if (isRecord(joined.clusteredLight)) {
		const [inFile, then, today] = [stored, before, now].map(({ clusteredLight }) => clusteredLight?.lights);
		joined.clusteredLight.lights = joinList(inFile, then, today ?? joined.clusteredLight.lights);
	}
	return { ...joined, rendering: joinRenderingEntries(stored.rendering, before.rendering, now.rendering) };
}

/**
 * One for each camera. Those that were there keep their order: a load brings the cameras in another order. A camera that is
 * missing today finds its effects again when it returns.
 */
function joinRenderingEntries(stored: unknown, before: PlainRecord[] | undefined, now: PlainRecord[]): PlainRecord[] {
	const previous: PlainRecord[] = Array.isArray(stored) ? stored.filter((entry) => entry?.cameraId) : [];
	const find = (entries: PlainRecord[] | undefined, { cameraId }: PlainRecord) => entries?.find((entry) => entry.cameraId === cameraId);
	const isRemoved = (entry: PlainRecord) => find(before, entry) && !find(now, entry);
	const kept = previous
		.filter((entry) => !isRemoved(entry))
		.map((entry) => {
			const present = find(now, entry);
			if (!present) {
				return entry;
			}
			const joined = keepUnread(entry, find(before, entry) ?? present, present) as PlainRecord; // merging records gives a record
			// An effect that is off is no change.
			return Object.fromEntries(
				Object.entries(addMissingKeys(joined, present)).filter(([key, value]) => value !== null || Object.hasOwn(entry, key)),
			);
		});
	const added = now.filter((entry) => !find(previous, entry));
	return sortInto(kept, added, ({ cameraId }) => cameraId);
}

/** Sections that were changed both here and by another program. Looking around is no work that anybody would miss. */
export function findContestedSettings(now: PlainRecord, { stored, before }: SceneFiles["settings"], theirs: PlainRecord): string[] {
	const differ = (a: unknown, b: unknown) => JSON.stringify(a) !== JSON.stringify(b);
	return Object.keys(now).filter(
		(key) => differ(now[key], before[key]) && differ(stored[key], theirs[key]) && differ(now[key], theirs[key]),
	);
}
