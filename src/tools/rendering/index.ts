import type { Camera, PlainRecord } from "korvale";
import { effectKinds, findEffect } from "korvale-editor-tools";
import { reasonOf } from "../reason.ts";
import { editedEffectOf } from "./camera-effects.ts";

export { editEffectsOf } from "./camera-effects.ts";

const editedEffects = effectKinds.map((kind) => editedEffectOf(kind));

/** From now on the camera's entry lists every effect, including those that are off. */
export function saveRenderingConfigurationForCamera(camera: Camera): void {
	for (const { configurations } of editedEffects) {
		configurations.get(camera) ?? configurations.touch(camera);
	}
}

/** One camera's effects, for the scene's file. */
export function serializeCameraEffects(camera: Camera): PlainRecord {
	const entry: PlainRecord = { cameraId: camera.id };
	for (const { kind, configurations } of editedEffects) {
		const record = configurations.get(camera);
		if (record !== undefined) {
			entry[kind.key] = record;
		}
	}
	return entry;
}

/** Builds the effects in a camera's entry. A damaged record only affects its own effect, and stays in the file. */
export function loadCameraEffects(camera: Camera, entry: PlainRecord, fail: (error: unknown) => void): void {
	for (const { kind, configurations } of editedEffects) {
		const record = entry[kind.key];
		const failHere = (reason: string) => fail(new Error(`${kind.key} of camera "${camera.name}": ${reason}`));
		if (record !== undefined) {
			try {
				configurations.set(camera, record);
				const effect = findEffect(kind, camera);
				const loss = effect && kind.findLoss?.(effect, record);
				if (loss) {
					failHere(loss);
				}
			} catch (error) {
				failHere(reasonOf(error));
			}
		}
	}
}
