/*
 * Tests the inspector's rows for camera effects without drawing them: fields are listed from the
 * row descriptions, edited through the same conversions and then undone and redone. Each test gets
 * a new editor and a scene with a second camera, since an edit has to stay with the camera it was
 * made on, whichever is active later. Edits make rows appear and disappear, so fields are looked
 * up again before each use. Whole states are compared as JSON of the effects of all cameras and
 * the volumetric lighting.
 */
import { type Camera, FreeCamera, NullEngine, Scene, Vector3 } from "korvale";
import { beforeEach, expect, test } from "vitest";
import { editField, listShownFields, type ShownField } from "../../../../../../tests/support/fields.ts";
import { createSceneEditor } from "../../../../../../tests/support/scene-editor.ts";
import { defaultPipeline } from "../../../../../tools/rendering/edited-effects.ts";
import { saveRenderingConfigurationForCamera, serializeCameraEffects } from "../../../../../tools/rendering/index.ts";
import { serializeVolumetricLighting } from "../../../../../tools/rendering/volumetric-lighting.ts";
import { clearUndoRedo, redo, stack, undo } from "../../../../../tools/undoredo.ts";
import type { EditorWindow } from "../../../../editor-window.ts";
import { getFieldOptions } from "../../../../fields/rows.tsx";
import { readValue, type ValueConversion } from "../../../../fields/value.ts";
import { effectSectionsOfScene } from "./index.ts";
import { volumetricLightingSections } from "./volumetric-lighting.ts";

let editor: EditorWindow;
let scene: Scene;
let other: Camera;

beforeEach(() => {
	({ editor, scene } = createSceneEditor());
	other = new FreeCamera("other", Vector3.Zero(), scene);
	// As after their first look through: effects that are off are named.
	scene.cameras.forEach(saveRenderingConfigurationForCamera);
	// Comes last, so that the history holds the test's own edits alone. The random test counts its
	// steps by the length of the stack.
	clearUndoRedo();
});

/** The fields that the scene's inspector shows now. */
const listFields = (shown: Scene = scene): ShownField[] =>
	listShownFields([...volumetricLightingSections, ...effectSectionsOfScene] as never, shown, editor);

/**
 * The title is needed because many sections have a switch called "Enabled". A field that isn't
 * shown now comes out as undefined despite the assertion.
 */
const find = (title: string, label: string) => listFields().find((field) => field.title === title && field.row.label === label)!;

const edit = (field: ShownField, shown: unknown) => editField(field, shown, editor);

/**
 * Which camera is active isn't part of the record, so tests may switch cameras between two
 * comparisons.
 */
const records = () => JSON.stringify([...scene.cameras.map(serializeCameraEffects), serializeVolumetricLighting(scene)]);

test("an effect is switched, edited and taken back on the camera that was looked through then", () => {
	const first = scene.activeCamera!;
	edit(find("Rendering Pipeline", "Enabled"), true);
	edit(find("Bloom", "Enabled"), true);
	edit(find("Bloom", "Weight"), 0.7);
	expect(defaultPipeline.serialize()).toMatchObject({ bloomEnabled: true, bloomWeight: 0.7 });

	scene.activeCamera = other;
	expect(defaultPipeline.get()).toBeNull();
	expect(listFields().map(({ title }) => title)).not.toContain("Bloom");
	// Runs while the other camera is active, yet has to reach the first one: its weight returns to
	// 0.15, and the other camera still has no pipeline.
	undo();
	expect(serializeCameraEffects(first)).toMatchObject({ defaultRenderingPipeline: { bloomEnabled: true, bloomWeight: 0.15 } });
	expect(serializeCameraEffects(other)).toMatchObject({ defaultRenderingPipeline: null });
	scene.activeCamera = first;
	redo();
	expect(defaultPipeline.get()?.bloomWeight).toBe(0.7);
});

test("an effect that was switched off comes back whole, with the values of its hidden stages", () => {
	edit(find("Rendering Pipeline", "Enabled"), true);
	edit(find("Image Processing", "Exposure"), 3);
	edit(find("Image Processing", "Enabled"), false);
	edit(find("Rendering Pipeline", "Enabled"), false);
	expect(scene.activeCamera!.postProcesses).toEqual([]);
	undo();
	undo();
	// The two undos bring back the pipeline and then its image processing. The exposure was set
	// before both switches, so it must have survived them without an undo of its own.
	expect(defaultPipeline.get()?.imageProcessing?.exposure).toBe(3);
	redo();
	redo();
	expect(defaultPipeline.get()).toBeNull();
});

/** The same numbers in each run. */
function makeRandom(seed: number) {
	let state = seed;
	return (count: number) => {
		// The product stays far below 2 ** 53, so the numbers are exact. The seed must not be 0,
		// as the state would then stay 0.
		state = (state * 48271) % 2147483647;
		return state % count;
	};
}

test.each([1, 2, 3])("fifty edits of effects and switches of cameras are undone and redone (%i)", (seed) => {
	const random = makeRandom(seed);
	// Holds the state before the first edit and one after each edit, so that every undo and redo
	// has its own state to match.
	const states = [records()];
	while (stack.length < 50) {
		// About one turn in eight switches the camera. That is no undoable edit, so no state is
		// recorded for it.
		if (random(8) === 0) {
			scene.activeCamera = scene.cameras[random(scene.cameras.length)]!;
			continue;
		}
		const fields = listFields().filter(({ row }) => row.kind !== "texture");
		const field = fields[random(fields.length)]!;
		const options = getFieldOptions(field.row, field.object, editor) as { convert?: ValueConversion };
		const value = readValue({ object: field.object, property: field.row.property as string });
		// A field with a conversion may hold an object or null, such as an effect, but shows a
		// boolean. The shown value is what gets flipped.
		if (options.convert || typeof value === "boolean") {
			edit(field, options.convert ? !options.convert.show(value as never) : !value);
		} else if (typeof value === "number") {
			// Adds 1 to 5, never 0, so the edit always asks for a new value.
			edit(field, value + 1 + random(5));
		} else {
			// Colors, vectors and the like are passed over without an edit, and so without a
			// state.
			continue;
		}
		states.push(records());
	}
	// The last state is the present one, so the first undo has to lead to the one before it.
	for (const state of states.slice(0, -1).reverse()) {
		undo();
		expect(records()).toBe(state);
	}
	for (const state of states.slice(1)) {
		// A redo must find the camera of its edit by itself, whichever one is active.
		scene.activeCamera = scene.cameras[random(scene.cameras.length)]!;
		redo();
		expect(records()).toBe(state);
	}
});

test("while a game runs, the effects of the camera that it looks through are edited, and their switches rest", () => {
	const game = new Scene(new NullEngine());
	const effects = ["player", "drone"].map((name) => defaultPipeline.kind.make(game, new FreeCamera(name, Vector3.Zero(), game), null));
	for (const [index, camera] of game.cameras.entries()) {
		game.activeCamera = camera;
		const fields = listFields(game);
		// Hides the outer function of that name, which would search the editor's scene instead of
		// the game's.
		const find = (title: string, label: string) => fields.find((field) => field.title === title && field.row.label === label)!;
		const enabled = find("Rendering Pipeline", "Enabled");
		// Disabled because the camera belongs to another scene than the editor's preview.
		expect(getFieldOptions(enabled.row, enabled.object, editor)).toMatchObject({ disabled: true });
		expect(find("Image Processing", "Exposure").object).toBe(effects[index]!.imageProcessing);
	}
	// The game's effects must not have given the editor's own camera a pipeline.
	expect(defaultPipeline.get()).toBeNull();
});
