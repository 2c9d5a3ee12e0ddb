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

/** The light's settings for fields, the same object on every call: each write shows in the next frame. */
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

/** A colour whose parts are the numbers of an array, which is never changed itself: whoever owns it gets a new one. */
export function createArrayBoundColor3(read: () => readonly number[], write: (array: number[]) => void): Color3 {
	const color = new Color3();
	for (const [index, channel] of (["r", "g", "b"] as const).entries()) {
		Object.defineProperty(color, channel, {
			enumerable: true,
			get: () => read()[index] ?? 0,
			set(value: number) {
				const array = [...read()];
				if (array[index] !== value) {
					array[index] = value;
					write(array);
				}
			},
		});
	}
	return color;
}

const colors = new WeakMap<Light, { color: Color3 }>();

/** The same object on every call. */
export function getVolumetricLightColorObject(light: Light): { color: Color3 } {
	let object = colors.get(light);
	if (!object) {
		const settings = getVolumetricLightConfigurationProxy(light);
		object = {
			color: createArrayBoundColor3(
				() => settings.color,
				(array) => {
					settings.color = array;
				},
			),
		};
		colors.set(light, object);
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
