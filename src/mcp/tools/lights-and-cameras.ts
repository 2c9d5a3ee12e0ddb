/*
 * Carries out what agents ask about lights, shadows, the clustered light container, cameras and
 * camera effects. Handlers that change something resolve and check their nodes before the change,
 * and tell the editor after it, so that a refused request stops early with an error that the agent
 * can read. The tables `lights`, `cameras` and `effects` turn the type names of the tool
 * descriptions into the code that does the work. Nothing is kept here between calls: the state
 * lives in the scene, the editor's preview and the effects' own configurations.
 */
import type { Camera, CameraEffect, Light, Node, PlainRecord, Scene } from "korvale";
import { createShadows, LightShadows } from "../../editor/edits/light-shadows.ts";
import type { Editor } from "../../editor/main.tsx";
import { addArcRotateCamera, addFreeCamera, addUniversalCamera } from "../../kinds/camera.ts";
import { addDirectionalLight, addHemisphericLight, addPointLight, addSpotLight } from "../../kinds/light.ts";
import {
	isCamera,
	isDirectionalLight,
	isEditorCamera,
	isHemisphericLight,
	isLight,
	isPointLight,
	isSpotLight,
} from "../../tools/guards/nodes.ts";
import { isCascadedShadowGenerator } from "../../tools/guards/shadows.ts";
import type { LightCluster } from "../../tools/light/cluster.ts";
import type { EditedEffect } from "../../tools/rendering/camera-effects.ts";
import { defaultPipeline, lightScattering, motionBlur, ssao, ssr, taa } from "../../tools/rendering/edited-effects.ts";
import { saveRenderingConfigurationForCamera } from "../../tools/rendering/index.ts";
import { findShownNode } from "../../tools/scene/contents.ts";
import { addToCluster } from "../cluster.ts";
import type { cameraTypes, lightsAndCamerasTools, lightTypes, postProcessTypes } from "../descriptions/lights-and-cameras.ts";
import type { HandlersOf } from "../handler.ts";
import {
	complete,
	findNamed,
	refuseLinked,
	refuseLocked,
	resolve,
	resolveEditableNode,
	resolveNode,
	resolveOptionalParent,
	resolveOwnNode,
	toNodeSummary,
} from "../objects.ts";
import { tellUnknown, toColor3 } from "../properties.ts";
import { showChanged, showObject, tellChanged } from "../show.ts";
import { setTransformValues } from "../transform-values.ts";

/**
 * One shape for all makers, so that a handler can call whichever the type name picks.
 * `create_camera` passes no parent.
 */
type Add<T> = (editor: Editor, parent?: Node) => T;

/**
 * The keys are typed by the tool descriptions, so that the names told to agents and the makers
 * here are checked against each other.
 */
const lights: Record<(typeof lightTypes)[number], Add<Light>> = {
	directional: addDirectionalLight,
	point: addPointLight,
	spot: addSpotLight,
	hemispheric: addHemisphericLight,
};

const cameras: Record<(typeof cameraTypes)[number], Add<Camera>> = {
	free: addFreeCamera,
	arcrotate: addArcRotateCamera,
	universal: addUniversalCamera,
};

/** What the tools use of any camera effect. */
interface Effect extends Pick<EditedEffect<CameraEffect>, "slotOf" | "parse"> {
	/**
	 * Null or undefined means that the camera has no such configuration; `changeEffect` then has
	 * nothing to go back to.
	 */
	configurations: { get(camera: Camera): PlainRecord | null | undefined };
}

/**
 * The keys are also what agents read: `get_camera_post_processes` answers with them, and the error
 * for an unknown type lists them.
 */
const effects: Record<(typeof postProcessTypes)[number], Effect> = {
	default: defaultPipeline,
	ssao,
	ssr,
	motionBlur,
	vls: lightScattering,
	taa,
};

/** More would take gigabytes of GPU memory. */
const maxShadowMapSize = 8192;

/**
 * Narrows a node that was looked up by id or name, so the error gives its name even when the agent
 * sent only an id.
 */
function requireLight(node: Node): Light {
	if (!isLight(node)) {
		throw new Error(`Node "${node.name}" is not a light.`);
	}
	return node;
}

function requireCamera(node: Node): Camera {
	if (!isCamera(node)) {
		throw new Error(`Node "${node.name}" is not a camera.`);
	}
	return node;
}

/**
 * The container belongs to the preview and is missing as long as no scene is open, so callers get
 * either a usable one or an error.
 */
function getCluster({ layout }: Editor): LightCluster {
	const { clusteredLightContainer } = layout.preview;
	if (!clusteredLightContainer) {
		throw new Error("No scene is open.");
	}
	return clusteredLightContainer;
}

/**
 * Runs before `createShadows`, so that a refused request leaves the light with the shadows it had.
 */
function checkShadows(light: Light, generatorType: unknown, mapSize: unknown) {
	if (generatorType === "cascaded" && !isDirectionalLight(light)) {
		throw new Error(
			`A CascadedShadowGenerator can only be created on a directional light. Light "${light.name}" is a ${light.getClassName()}. Use generatorType "classic" instead, or change the light to a directional light.`,
		);
	}
	if (isHemisphericLight(light)) {
		throw new Error(`Light "${light.name}" is a HemisphericLight, which comes from all sides and casts no shadows.`);
	}
	// The smaller of both limits counts: a GPU that takes 16384 still gives 8192 here, one that
	// takes 4096 gives 4096.
	const limit = Math.min(maxShadowMapSize, light.getScene().getEngine().getCaps().maxTextureSize);
	// `Number.isInteger` is false for text, so "1024" in quotes is refused as well as 0, 0.5 and a
	// missing number. The `Number` calls are there for the type checker, to which `mapSize` is
	// unknown.
	if (!Number.isInteger(mapSize) || Number(mapSize) < 1 || Number(mapSize) > limit) {
		throw new Error(`"mapSize" must be a whole number from 1 to ${limit}.`);
	}
}

/**
 * Shared by `remove_light_shadows` and by `set_light_shadows` when shadows aren't enabled, so both
 * answer alike.
 */
function removeShadows(editor: Editor, light: Light): PlainRecord {
	new LightShadows(light).generator = null;
	showChanged(editor, light);
	return toNodeSummary(light);
}

/** Also finds lights of the clustered container, which the scene's own look-up doesn't. */
function resolveNodeOrHeldLight(scene: Scene, { lights }: LightCluster, nodeId: unknown, nodeName: unknown): Node {
	// The scene is asked first: if a shown node and a held light have the same name, the shown
	// node is found.
	return resolve<Node>(
		"Node",
		nodeId,
		nodeName,
		(id) => findShownNode(scene, "id", id) ?? lights.find((light) => light.id === id),
		(name) => findShownNode(scene, "name", name) ?? lights.find((light) => light.name === name),
	);
}

/** Enables the effect if necessary, and sets the given values. If one is invalid, nothing changes. */
function changeEffect(editor: Editor, effect: Effect, camera: Camera, properties: PlainRecord) {
	// The slot is the place on this camera where the effect sits; it is filled, kept or emptied
	// below.
	const slot = effect.slotOf(camera);
	// Has to be read before an effect is made, because it decides in the `catch` whether to
	// restore values or to take the effect away.
	const previous = effect.configurations.get(camera);
	slot.effect ??= slot.make();
	try {
		// Given values are laid over the present ones, so what isn't mentioned stays: `{ a: 1, b:
		// 2 }` with `{ b: 3 }` is parsed as `{ a: 1, b: 3 }`. The configuration is read anew, as
		// the effect may have been made just above.
		effect.parse(editor, { ...effect.configurations.get(camera), ...properties });
	} catch (error) {
		// `parse` may have set some of the values before it threw. An effect that had a
		// configuration gets it back, one without is removed, and the agent still hears the error.
		if (previous) {
			effect.parse(editor, previous);
		} else {
			slot.effect = null;
		}
		throw error;
	}
}

export const lightsAndCamerasHandlers: HandlersOf<typeof lightsAndCamerasTools> = {
	create_light(scene, { type, parentId, parentName, name, position, direction, color, intensity, range, angle }, { editor }) {
		const parent = resolveOptionalParent(scene, { parentId, parentName });
		const add = findNamed(lights, type);
		if (!add) {
			throw new Error(`Unknown light type: ${type}`);
		}
		const light = complete(add(editor, parent ?? undefined), (light) => {
			// With `||` an empty name, too, keeps the one that the maker gave.
			light.name = name || light.name;
			setTransformValues(light, { position, direction });
			if (color !== undefined) {
				// Copies into the light's own colour instead of replacing the object.
				light.diffuse.copyFrom(toColor3(color));
			}
			// `??` lets an intensity of 0 through; only a missing one keeps the default.
			light.intensity = intensity ?? light.intensity;
			// A range for another kind of light is ignored without an error, and so is an angle
			// for anything but a spot light.
			if (isPointLight(light) || isSpotLight(light)) {
				light.range = range ?? light.range;
			}
			if (isSpotLight(light)) {
				light.angle = angle ?? light.angle;
			}
		});
		showChanged(editor, light);
		return toNodeSummary(light);
	},

	set_light_shadows(scene, { nodeId, nodeName, enabled, mapSize = 1024, generatorType, ...values }, { editor }) {
		const light = requireLight(resolveEditableNode(scene, nodeId, nodeName));
		// Only a real `true` makes shadows. False, a missing value or the text "true" takes them
		// away, before type and size are looked at.
		if (enabled !== true) {
			return removeShadows(editor, light);
		}
		checkShadows(light, generatorType, mapSize);
		// Anything but "cascaded", a missing type included, makes a classic generator.
		const generator = createShadows(light, generatorType === "cascaded", mapSize);
		const { lambda, numCascades, useBlurExponentialShadowMap, darkness } = values;
		// These two values exist for cascades only; with a classic generator they are passed over.
		if (isCascadedShadowGenerator(generator)) {
			generator.lambda = lambda ?? generator.lambda;
			generator.numCascades = numCascades ?? generator.numCascades;
		}
		generator.useBlurExponentialShadowMap = useBlurExponentialShadowMap ?? generator.useBlurExponentialShadowMap;
		// Without a given value the generator's own darkness is set again, which changes nothing;
		// 0 counts as given.
		generator.setDarkness(darkness ?? generator.darkness);
		showChanged(editor, light);
		return toNodeSummary(light);
	},

	remove_light_shadows: (scene, { nodeId, nodeName }, { editor }) =>
		removeShadows(editor, requireLight(resolveEditableNode(scene, nodeId, nodeName))),

	// Makes nothing: it shows the container that the preview already has, and can be called
	// repeatedly.
	create_clustered_light_container(_scene, _data, { editor }) {
		const container = getCluster(editor);
		showObject(editor, container);
		return toNodeSummary(container);
	},

	add_light_to_clustered_container(scene, { nodeId, nodeName }, { editor }) {
		const light = requireLight(refuseLocked(resolveOwnNode(scene, nodeId, nodeName)));
		addToCluster(getCluster(editor), light);
		showChanged(editor, light);
		return toNodeSummary(light);
	},

	remove_light_from_clustered_container(scene, { nodeId, nodeName }, { editor }) {
		const container = getCluster(editor);
		// The container is fetched first because its lights take part in the look-up.
		const light = requireLight(refuseLocked(refuseLinked(resolveNodeOrHeldLight(scene, container, nodeId, nodeName))));
		// The look-up also finds lights that stand in the scene itself, and those can't be taken
		// out of the container.
		if (!container.lights.includes(light)) {
			throw new Error(`Light "${light.name}" is not part of the clustered light container.`);
		}
		container.removeLight(light);
		showChanged(editor, light);
		return toNodeSummary(light);
	},

	create_camera(_scene, { type, name, position, target }, { editor }) {
		const add = findNamed(cameras, type);
		if (!add) {
			throw new Error(`Unknown camera type: ${type}`);
		}
		const camera = complete(add(editor), (camera) => {
			camera.name = name || camera.name;
			setTransformValues(camera, { position, target });
		});
		showChanged(editor, camera);
		return toNodeSummary(camera);
	},

	set_active_camera(scene, { nodeId, nodeName }, { editor }) {
		const camera = requireCamera(resolveOwnNode(scene, nodeId, nodeName));
		editor.layout.preview.switchToCamera(camera);
		tellChanged();
		return { activeCamera: camera.name };
	},

	get_camera_post_processes(scene, { nodeId, nodeName }) {
		// Reading needs neither an own nor an unlocked node, so the plain look-up will do.
		const camera = requireCamera(resolveNode(scene, nodeId, nodeName));
		// Null instead of undefined keeps each effect's name in the answer, as JSON drops
		// undefined values.
		const records = Object.entries(effects).map(([type, { configurations }]) => [type, configurations.get(camera) ?? null]);
		return {
			camera: camera.name,
			cameraId: camera.id,
			isActive: scene.activeCamera === camera,
			postProcesses: Object.fromEntries(records),
		};
	},

	set_camera_post_process(scene, { nodeId, nodeName, type, enabled = true, properties }, { editor }) {
		const camera = requireCamera(resolveOwnNode(scene, nodeId, nodeName));
		const effect = findNamed(effects, type);
		if (!effect) {
			throw new Error(`Unknown post-process type "${type}". Supported: ${Object.keys(effects).join(", ")}.`);
		}
		// The camera becomes the active one before its effect is touched, also when the effect is
		// being switched off, and it stays active afterwards.
		if (scene.activeCamera !== camera) {
			editor.layout.preview.switchToCamera(camera);
		}
		if (enabled) {
			changeEffect(editor, effect, camera, properties);
		} else {
			effect.slotOf(camera).effect = null;
		}
		// Must follow the change, or the old state would be saved.
		saveRenderingConfigurationForCamera(camera);
		tellChanged();
		const config = effect.configurations.get(camera) ?? null;
		// Names that the configuration doesn't have are reported, not refused: with `{ a: 1, x: 2
		// }` and a configuration that knows only `a`, the agent hears of `x`. Without a
		// configuration there is nothing to compare with, and none are reported.
		const unknown = config ? Object.keys(properties ?? {}).filter((name) => !(name in config)) : [];
		// False for other cameras, and then the spread in the answer adds no `message` at all.
		const message = isEditorCamera(camera) && "This is the editor's own camera: no game has its effects.";
		return { camera: camera.name, type, enabled: Boolean(enabled), config, ...tellUnknown(unknown), ...(message && { message }) };
	},
};
