import { Color3, type Light } from "korvale";
import {
	ensureVolumetricLightConfiguration,
	findVolumetricOcclusion,
	type VolumetricLightConfiguration,
	type VolumetricOcclusion,
} from "korvale-editor-tools";
import { isClusteredLight } from "../../../../tools/light/cluster.ts";
import { getVolumetricLightingRenderingPipeline, markVolumetricLightsDirty } from "../../../../tools/rendering/volumetric-lighting.ts";
import type { EditorWindow } from "../../../editor-window.ts";

const views = new WeakMap<Light, VolumetricLightConfiguration>();

/** The light's settings for fields, as the same object on every call. Writes are visible in the next frame. */
export function getVolumetricLightConfigurationProxy(light: Light): VolumetricLightConfiguration {
	let view = views.get(light);
	if (!view) {
		view = new Proxy(ensureVolumetricLightConfiguration(light), {
			set(settings, key, value) {
				Reflect.set(settings, key, value);
				markVolumetricLightsDirty();
				return true;
			},
		});
		views.set(light, view);
	}
	return view;
}

const colors = new WeakMap<object, { color: Color3 }>();

/**
 * Makes an array of numbers editable as a colour. The array itself is never changed: the settings get a new one. Returns the same
 * object on every call, so that fields keep their state and undo finds it.
 */
export function getColorObject<K extends string>(settings: Record<K, number[]>, key: K): { color: Color3 } {
	let object = colors.get(settings);
	if (!object) {
		object = { color: new Color3() };
		for (const [index, channel] of (["r", "g", "b"] as const).entries()) {
			Object.defineProperty(object.color, channel, {
				enumerable: true,
				get: () => settings[key][index] ?? 0,
				set(value: number) {
					if (settings[key][index] !== value) {
						const array = [...settings[key]];
						array[index] = value;
						settings[key] = array;
					}
				},
			});
		}
		colors.set(settings, object);
	}
	return object;
}

/** Which shadows interrupt the light's rays. */
export function getVolumetricLightOcclusionMode(light: Light, editor: EditorWindow): VolumetricOcclusion {
	return findVolumetricOcclusion(light, {
		camera: light.getScene().activeCamera,
		isClustered: isClusteredLight(light, editor),
		screenSpaceShadows: getVolumetricLightingRenderingPipeline()?.configuration.screenSpaceShadows ?? true,
	});
}
