/*
 * Tests that inspector parts which are switched off and on again return with the values they had.
 * The edits go through the same rows that the inspector shows, found by their labels, so each test
 * needs the fresh editor, scene and empty undo history from `beforeEach`. The first test runs one
 * scenario over several kinds of parts; the second checks which meshes throw shadows afterwards.
 */
import { DirectionalLight, MeshBuilder, ParticleSystem, type Scene, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { editField, listShownFields } from "../../../tests/support/fields.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { clearUndoRedo, undo } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import { shadowRows } from "../layout/inspector/light/shadow-rows.ts";
import { physicsRow } from "../layout/inspector/mesh/physics.tsx";
import { inspector as particleInspector } from "../layout/inspector/particles/particle-system.rows.ts";
import { ssaoSection } from "../layout/inspector/scene/effects/ssao.ts";
import type { RowsOf } from "./row-kinds.ts";
import { readValue } from "./value.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let editor: EditorWindow;
let scene: Scene;

beforeEach(() => {
	({ editor, scene } = createSceneEditor());
	clearUndoRedo();
});

const makeSun = () => new DirectionalLight("sun", new Vector3(0, -1, 0), scene);
const makeCrate = () => MeshBuilder.CreateBox("crate", { size: 2 }, scene);

const makeEditor = (object: object, rows: unknown) => {
	// Looked up anew for every access, because switching a part changes which rows are shown and
	// which object they edit.
	const find = (name: string) => listShownFields(rows as RowsOf<never>, object, editor).find(({ row }) => row.label === name)!;
	return {
		set: (name: string, value: unknown) => editField(find(name), value, editor),
		get: (name: string) => readValue({ object: find(name).object, property: find(name).row.property as string }),
	};
};

// The objects are given as functions, since this table is evaluated before `beforeEach` has
// assigned `scene`.
test.each([
	["an effect", () => scene, [ssaoSection], "Enabled", [true, false], { Radius: 7, "Expensive Blur": false }],
	["a body", makeCrate, [physicsRow], "Enabled", [true, false], { "Motion Type": 1, Mass: 40, Friction: 0.9 }],
	["shadows", makeSun, shadowRows, "Generator Type", ["cascaded", "none"], { "Generator Size": 512, Darkness: 0.4, Lambda: 0.2 }],
	[
		"a gradient",
		() => new ParticleSystem("sparks", 10, scene),
		particleInspector.rows,
		"Use Color Gradients",
		[true, false],
		{ Position: 0.3 },
	],
])("%s that is switched off to compare comes back with its values", (_name, make, rows, label, [on, off], values) => {
	const { set, get } = makeEditor(make(), rows);
	set(label, on);
	for (const [name, value] of Object.entries(values)) {
		set(name, value);
	}
	const read = () => Object.fromEntries(Object.keys(values).map((name) => [name, get(name)]));
	// Nothing is read between these two, as the fields of the part aren't expected to be there
	// while it is off.
	set(label, off);
	set(label, on);
	expect(read()).toEqual(values);
	// Three edits are now newer than the original values: switching off, switching on, and this
	// 0.5. The three undos take them back in reverse, so a Radius goes from 0.5 to 7, then the
	// effect is off, then the first one is back with 7.
	const name = Object.keys(values)[0]!;
	set(name, 0.5);
	undo();
	undo();
	undo();
	expect(read()).toEqual(values);
});

test("shadows that are switched on again are thrown by meshes that came meanwhile, but not by those that threw none", () => {
	const sun = makeSun();
	const [crate, lampshade] = [makeCrate(), makeCrate()];
	const { set } = makeEditor(sun, shadowRows);
	set("Generator Type", "classic");
	// From here on the lampshade is in the scene but throws no shadow, which has to survive the
	// switch.
	sun.getShadowGenerator()!.removeShadowCaster(lampshade);
	set("Generator Type", "none");
	// Made while there is no generator, so no stored list of casters can know it. It must still be
	// in the final list, after the crate.
	const late = makeCrate();
	set("Generator Type", "classic");
	expect(sun.getShadowGenerator()!.getShadowMap()!.renderList).toEqual([crate, late]);
});
