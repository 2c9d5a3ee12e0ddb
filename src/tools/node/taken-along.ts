import type { Camera, Light, PlainRecord } from "korvale";
import { isCamera, isLight } from "../guards/nodes.ts";
import { findLightCluster } from "../light/cluster.ts";
import { loadCameraEffects, serializeCameraEffects } from "../rendering/index.ts";

// Scenes store in their settings which lights are clustered and what effects a camera has. Where a node is taken along in a file of its
// own, that file has it in the node's metadata.

/** The record must not share its metadata with the node. */
export function writeTakenAlong(node: object, record: PlainRecord): void {
	if (isLight(node) && findLightCluster(node.getScene())?.lights.includes(node)) {
		record.metadata = { ...record.metadata, isClustered: true };
	} else if (isCamera(node)) {
		const { cameraId: _, ...effects } = serializeCameraEffects(node);
		const own = Object.entries(effects).filter(([, effect]) => effect !== null);
		if (own.length > 0) {
			record.metadata = { ...record.metadata, effects: Object.fromEntries(own) };
		}
	}
}

/** Call it when the node is in its scene. */
export function readTakenAlong(node: Light | Camera, fail: (error: unknown) => void): void {
	const { isClustered, effects, ...metadata } = (node.metadata ?? {}) as PlainRecord;
	if (isLight(node) && isClustered) {
		findLightCluster(node.getScene())?.addLight(node);
		node.metadata = metadata;
	} else if (isCamera(node) && effects) {
		loadCameraEffects(node, effects, fail);
		node.metadata = metadata;
	}
}
