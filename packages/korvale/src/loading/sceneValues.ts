// The values of the scene itself, without its objects.

import { Animation } from "../animations/animation.ts";
import { ParseFields, SerializeFields } from "../misc/fieldSerializer.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import type { Scene } from "../scene/scene.ts";

export function serializeSceneValues(scene: Scene): PlainRecord {
	const record = SerializeFields(scene, { autoClear: scene.autoClear });
	if (scene.activeCamera) {
		record.activeCameraId = scene.activeCamera.id;
	}
	if (scene.metadata) {
		record.metadata = CopyRecord(scene.metadata);
	}
	if (scene.animations.length > 0) {
		record.animations = scene.animations.map((animation) => animation.serialize());
	}
	return record;
}

/**
 * Cameras have to be in the scene already, because the active one is looked up by id; if none
 * matches, the current camera stays.
 */
export function applySceneValues(scene: Scene, record: PlainRecord, rootUrl: string): void {
	ParseFields(scene, { ...record, environmentTexture: readEnvironment(record) }, scene, rootUrl);
	// A saved false is applied too; only a missing value keeps the scene's own.
	scene.autoClear = record.autoClear ?? scene.autoClear;
	if (record.metadata) {
		scene.metadata = CopyRecord(record.metadata);
	}
	if (record.animations) {
		scene.animations = record.animations.map(Animation.Parse);
	}
	if (record.activeCameraId) {
		scene.activeCamera = scene.getCameraById(record.activeCameraId) ?? scene.activeCamera;
	}
}

/** Exported scenes have separate keys for class, size and rotation of the environment texture. */
function readEnvironment(record: PlainRecord): PlainRecord | undefined {
	const { environmentTexture: texture, environmentTextureType, environmentTextureSize, environmentTextureRotationY } = record;
	if (!texture) {
		return undefined;
	}
	// A plain string serves as both name and URL. An object is copied, so that the assignments
	// below don't change the caller's record.
	const own: PlainRecord = typeof texture === "string" ? { name: texture, url: texture } : { ...texture };
	// The separate key comes first, then the texture's own: "KORVALE.HDRCubeTexture" beside a
	// `customType` of "KORVALE.CubeTexture" gives the former. Size and rotation follow the same
	// order, and a rotation of 0 counts as given.
	own.customType = environmentTextureType ?? own.customType ?? "KORVALE.CubeTexture";
	own.size = environmentTextureSize ?? own.size;
	own.rotationY = environmentTextureRotationY ?? own.rotationY;
	return own;
}
