// The values of the scene itself, without its objects.

import { Animation } from "../animations/animation.ts";
import { Color3, Color4 } from "../maths/color.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import type { Scene } from "../scene/scene.ts";
import { CubeTexture } from "../textures/cubeTexture.ts";

const plainValues = [
	"autoClear",
	"environmentIntensity",
	"iblIntensity",
	"fogEnabled",
	"fogMode",
	"fogStart",
	"fogEnd",
	"fogDensity",
] as const;

export function serializeSceneValues(scene: Scene): PlainRecord {
	const record: PlainRecord = {};
	for (const name of plainValues) {
		record[name] = scene[name];
	}
	record.clearColor = scene.clearColor.asArray();
	record.ambientColor = scene.ambientColor.asArray();
	record.fogColor = scene.fogColor.asArray();
	if (scene.activeCamera) {
		record.activeCameraId = scene.activeCamera.id;
	}
	if (scene.environmentTexture) {
		record.environmentTexture = scene.environmentTexture.serialize();
	}
	if (scene.metadata) {
		record.metadata = CopyRecord(scene.metadata);
	}
	if (scene.animations.length > 0) {
		record.animations = scene.animations.map((animation) => animation.serialize());
	}
	return record;
}

export function applySceneValues(scene: Scene, record: PlainRecord, rootUrl: string): void {
	for (const name of plainValues) {
		if (record[name] !== undefined) {
			scene[name] = record[name] as never; // the same key was written with this type
		}
	}
	scene.clearColor = record.clearColor ? Color4.FromArray(record.clearColor) : scene.clearColor;
	scene.ambientColor = record.ambientColor ? Color3.FromArray(record.ambientColor) : scene.ambientColor;
	scene.fogColor = record.fogColor ? Color3.FromArray(record.fogColor) : scene.fogColor;
	if (record.metadata) {
		scene.metadata = CopyRecord(record.metadata);
	}
	if (record.animations) {
		scene.animations = record.animations.map(Animation.Parse);
	}
	const texture = readEnvironment(record);
	if (texture) {
		scene.environmentTexture = CubeTexture.Parse(texture, scene, rootUrl);
	}
	if (record.activeCameraId) {
		scene.activeCamera = scene.getCameraById(record.activeCameraId) ?? scene.activeCamera;
	}
}

/** Exported scenes have separate keys for class, size and rotation of the environment texture. */
function readEnvironment(record: PlainRecord): PlainRecord | null {
	const { environmentTexture: texture, environmentTextureType, environmentTextureSize, environmentTextureRotationY } = record;
	if (!texture) {
		return null;
	}
	const own: PlainRecord = typeof texture === "string" ? { name: texture, url: texture } : { ...texture };
	own.customType = environmentTextureType ?? own.customType;
	own.size = environmentTextureSize ?? own.size;
	own.rotationY = environmentTextureRotationY ?? own.rotationY;
	return own;
}
