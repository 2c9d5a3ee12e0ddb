import { Animation, Camera, listenFrom, type PlainRecord, type Scene, Vector3 } from "korvale";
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
import { applySceneFields } from "../scene-fields.ts";
import type { SceneReader } from "./scene-reader.ts";

type ApplySection = (section: PlainRecord, scene: Scene, editor: EditorWindow) => void;

/** Sections of config.json, beside the scene's fields. The scene keeps its values for missing sections. */
const sections: Record<string, ApplySection> = {
	metadata(metadata, scene) {
		scene.metadata = metadata;
	},
	editorCamera: (record, scene, editor) => replaceEditorCamera(editor, scene, record),
	gameCamera(id: unknown, scene) {
		if (typeof id === "string") {
			chooseGameCamera(scene, id);
		}
	},
	physics({ gravity }, scene) {
		if (gravity) {
			scene.getPhysicsEngine()?.setGravity(Vector3.FromArray(gravity));
		}
	},
	animations(animations, scene) {
		scene.animations = (animations as PlainRecord[]).map((animation) => Animation.Parse(animation));
	},
};

/** Applies the settings one by one: an invalid one is reported to `fail`, and the others still count. Returns those. */
export function applySceneSettings(
	editor: EditorWindow,
	scene: Scene,
	settings: PlainRecord,
	reader: SceneReader,
	fail: (error: unknown) => void,
): PlainRecord {
	const defaults = serializeSceneSettings(editor, scene);
	const isEmptySection = (key: string) => settings[key] === null && isRecord(defaults[key]);
	const wrong = [...findWrongValues(settings, defaults), ...Object.keys(settings).filter(isEmptySection)];
	if (wrong.length > 0) {
		fail(new Error(`wrong values for ${wrong.join(", ")}`));
	}
	const valid = leaveOut(settings, wrong);
	applySceneFields(scene, valid, reader.rootUrl, fail);
	for (const [key, apply] of Object.entries(sections)) {
		if (!valid[key]) {
			continue;
		}
		try {
			apply(valid[key], scene, editor);
		} catch (error) {
			fail(new Error(`${key}: ${reasonOf(error)}`));
		}
	}
	return valid;
}

/** Gives each camera the effects of its entry, once all objects that they refer to exist. */
export function applyCameraEffects(scene: Scene, settings: PlainRecord, fail: (error: unknown) => void): void {
	const { rendering: entries, volumetricLightingRenderingPipelineConfiguration: lighting } = settings;
	for (const entry of Array.isArray(entries) ? entries.filter(isRecord) : []) {
		const camera = findOwn(scene, "cameras", "id", entry.cameraId);
		if (camera) {
			loadCameraEffects(camera, nameMesh(scene, entry), fail);
		}
	}
	if (isRecord(lighting)) {
		const wrong = findWrongValues(lighting, normalizeVolumetricLightingConfiguration({}));
		if (wrong.length > 0) {
			fail(new Error(`volumetric lighting: wrong values for ${wrong.join(", ")}`));
		}
	} else if (lighting) {
		fail(new Error("volumetric lighting: wrong values for its whole record"));
	}
	loadVolumetricLighting(scene, isRecord(lighting) ? lighting : null);
}

/** Light scattering can start at a mesh of a linked scene. */
function nameMesh(scene: Scene, entry: PlainRecord): PlainRecord {
	const { key } = lightScatteringKind;
	const path = isRecord(entry[key]) && entry[key].meshId;
	const mesh = typeof path === "string" && findByPath(listShown(scene, "meshes"), path);
	return mesh ? { ...entry, [key]: { ...entry[key], meshId: mesh.id } } : entry;
}

/** Restores the saved position of the editor's camera, but not its keys, which are settings of the user. */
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
