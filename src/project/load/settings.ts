import { Animation, Camera, Color3, Color4, listenFrom, type PlainRecord, type Scene, Texture, Vector3 } from "korvale";
import { lightScatteringKind, normalizeVolumetricLightingConfiguration } from "korvale-editor-tools";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { findWrongValues, isRecord, leaveOut } from "../../kinds/files/unread-values.ts";
import { isEditorCamera } from "../../tools/guards/nodes.ts";
import { reasonOf } from "../../tools/reason.ts";
import { loadCameraEffects } from "../../tools/rendering/index.ts";
import { loadVolumetricLighting } from "../../tools/rendering/volumetric-lighting.ts";
import { findOwn, listShown } from "../../tools/scene/contents.ts";
import { chooseGameCamera } from "../../tools/scene/game-camera.ts";
import { findByPath } from "../../tools/scene/object-path.ts";
import { serializeSceneSettings } from "../save/settings.ts";
import type { SceneReader } from "./scene-reader.ts";

const fogValues = ["fogEnabled", "fogMode", "fogStart", "fogEnd", "fogDensity"] as const;

type ApplySection = (section: PlainRecord, scene: Scene, reader: SceneReader, editor: EditorWindow) => void;

/** What config.json says of the scene as a whole. What it leaves out stays as it is. */
const sections: Record<string, ApplySection> = {
	metadata(metadata, scene) {
		scene.metadata = metadata;
	},
	editorCamera: (record, scene, _, editor) => replaceEditorCamera(editor, scene, record),
	gameCamera(id: unknown, scene) {
		if (typeof id === "string") {
			chooseGameCamera(scene, id);
		}
	},
	environment(environment, scene, reader) {
		scene.iblIntensity = environment.iblIntensity ?? 1;
		scene.environmentIntensity = environment.environmentIntensity ?? scene.environmentIntensity;
		if (environment.environmentTexture) {
			scene.environmentTexture = Texture.Parse(environment.environmentTexture, scene, reader.rootUrl);
		}
	},
	fog(fog, scene) {
		for (const name of fogValues) {
			scene[name] = (fog[name] ?? scene[name]) as never; // the same value of the same scene class
		}
		scene.fogColor = fog.fogColor ? Color3.FromArray(fog.fogColor) : scene.fogColor;
	},
	physics({ gravity }, scene) {
		if (gravity) {
			scene.getPhysicsEngine()?.setGravity(Vector3.FromArray(gravity));
		}
	},
	clearColor(color, scene) {
		scene.clearColor = Color4.FromArray(color as unknown as number[]); // checked by its type
	},
	ambientColor(color, scene) {
		scene.ambientColor = Color3.FromArray(color as unknown as number[]); // checked by its type
	},
	animations(animations, scene) {
		scene.animations = (animations as PlainRecord[]).map((animation) => Animation.Parse(animation));
	},
};

/** Applies the settings one by one: an invalid one is reported to `fail`, and the others still count. */
export function applySceneSettings(
	editor: EditorWindow,
	scene: Scene,
	settings: PlainRecord,
	reader: SceneReader,
	fail: (error: unknown) => void,
): void {
	const wrong = findWrongValues(settings, serializeSceneSettings(editor, scene));
	if (wrong.length > 0) {
		fail(new Error(`wrong values for ${wrong.join(", ")}`));
	}
	const sound = leaveOut(settings, wrong);
	for (const [key, apply] of Object.entries(sections)) {
		if (sound[key] === undefined || (sound[key] === null && key === "metadata")) {
			continue;
		}
		try {
			apply(sound[key], scene, reader, editor);
		} catch (error) {
			fail(new Error(`${key}: ${reasonOf(error)}`));
		}
	}
}

/** Gives each camera the effects of its entry, once all objects that they refer to exist. */
export function applyCameraEffects(scene: Scene, settings: PlainRecord, fail: (error: unknown) => void): void {
	const { rendering: entries, volumetricLightingRenderingPipelineConfiguration: air } = settings;
	for (const entry of Array.isArray(entries) ? entries.filter(isRecord) : []) {
		const camera = findOwn(scene, "cameras", "id", entry.cameraId);
		if (camera) {
			loadCameraEffects(camera, nameMesh(scene, entry), fail);
		}
	}
	const wrong = isRecord(air) ? findWrongValues(air, normalizeVolumetricLightingConfiguration({})) : air ? ["its whole record"] : [];
	if (wrong.length > 0) {
		fail(new Error(`volumetric lighting: wrong values for ${wrong.join(", ")}`));
	}
	loadVolumetricLighting(scene, isRecord(air) ? air : null);
}

/** Light scattering can start at a mesh of a linked scene. */
function nameMesh(scene: Scene, entry: PlainRecord): PlainRecord {
	const { key } = lightScatteringKind;
	const path = isRecord(entry[key]) && entry[key].meshId;
	const mesh = typeof path === "string" && findByPath(listShown(scene, "meshes"), path);
	return mesh ? { ...entry, [key]: { ...entry[key], meshId: mesh.id } } : entry;
}

/** The user goes on from where the scene was left, with the keys of today. */
function replaceEditorCamera(editor: EditorWindow, scene: Scene, record: PlainRecord) {
	const { preview } = editor.layout;
	const camera = Camera.Parse(record, scene);
	if (!isEditorCamera(camera)) {
		camera?.dispose();
		return;
	}
	preview.camera?.dispose();
	preview.camera = camera;
	scene.activeCamera = camera;
	// Scenes are also read where there is no window.
	if (camera.getEngine().inputElement) {
		camera.attachControl(true);
	}
	camera.configureFromPreferences();
	listenFrom(scene.getEngine(), camera);
}
