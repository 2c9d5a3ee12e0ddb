/*
 * Checks what is brought up to date after edits: the range limit of shadows, the selection and the
 * inspector. Where frames matter, requestAnimationFrame is replaced by a list, so a test decides
 * when a frame happens and can see whether one is still awaited. An edit is reported, the
 * collected frames are run, and the followers' effects are read from the shadow map or from mocks
 * in the editor's layout.
 */
import { MeshBuilder, ParticleSystem, PointLight, ShadowGenerator, Skeleton, Sprite, SpriteManager, TransformNode, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { limitShadowsByRange } from "../../tools/light/shadows.ts";
import { noteOtherEdit } from "../../tools/undoredo.ts";
import { followEdits } from "./followers.ts";
import { renameObject } from "./rename.ts";
import { keepSelectionTogether } from "./select-object.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("shadows of a light that has come keep to its range, and no map is drawn anew for a new name", () => {
	const frames: (() => void)[] = [];
	vi.stubGlobal("requestAnimationFrame", (frame: () => void) => frames.push(frame));
	const { editor, scene } = createSelectingEditor();
	// Followers run on every edit, so the parts of the layout that they refresh need at least an
	// empty method here.
	Object.assign(editor.layout.graph, { refresh() {} });
	Object.assign(editor.layout.inspector, { state: { editedObject: null } });
	Object.assign(editor.layout, { animations: { refresh() {} } });
	followEdits(editor);
	const [near, far] = [5, 50].map((distance) => {
		const box = MeshBuilder.CreateBox("box", {}, scene);
		box.position.x = distance;
		return box;
	});
	const light = new PointLight("lamp", Vector3.Zero(), scene);
	light.range = 10;
	const map = new ShadowGenerator(64, light).getShadowMap()!;
	map.refreshRate = 0;
	// Read after the refresh rate is set, so that only the edit below can make a difference.
	const { refreshVersion } = map;

	// A rename has nothing to do with the light, but any edit runs the followers, and one of them
	// limits the shadows of lights that have been added since.
	renameObject(near!, "crate");
	expect(frames).toHaveLength(1);
	frames[0]!();
	// With a range of 10, the box at 5 casts a shadow and the one at 50 doesn't.
	expect([near, far].map((mesh) => map.renderListPredicate?.(mesh!))).toEqual([true, false]);
	expect(map.refreshVersion).toBe(refreshVersion);
});

test("a lamp of a model in metres casts the shadows of what stands within its range in the scene", () => {
	const { scene } = createSelectingEditor();
	const root = new TransformNode("model", scene);
	// The scaling of 100 turns the lamp's range of 10 into 1000 in the scene.
	root.scaling.set(100, 100, 100);
	const light = new PointLight("lamp", Vector3.Zero(), scene);
	Object.assign(light, { parent: root, range: 10, unitsPerMeter: 1 });
	const map = new ShadowGenerator(64, light).getShadowMap()!;
	limitShadowsByRange(scene);
	// Pairs of distance and size against a reach of 1000: 900 is inside; 1100 with size 1 ends at
	// 1099.5, outside; 1100 with size 300 begins at 950, so it still casts a shadow.
	const casts = [
		[900, 1],
		[1100, 1],
		[1100, 300],
	].map(([distance, size]) => {
		const box = MeshBuilder.CreateBox("box", { size: size! }, scene);
		box.position.x = distance!;
		return map.renderListPredicate?.(box);
	});
	expect(casts).toEqual([true, false, true]);
});

test("the inspector lets go of what an undo has taken away, whatever it is", () => {
	const { editor, scene } = createSelectingEditor();
	const [system, skeleton] = [new ParticleSystem("smoke", 10, scene), new Skeleton("bones", "bones", scene)];
	const sprite = new Sprite("crow", new SpriteManager("birds", "", 1, { width: 8, height: 8 }, scene));
	// Each object comes with the scene's list that holds it; null marks the mesh, which is
	// disposed instead.
	const lists = [
		[system, scene.particleSystems],
		[skeleton, scene.skeletons],
		[sprite, sprite.manager.sprites],
		[MeshBuilder.CreateBox("box", {}, scene), null],
	] as const;
	for (const [object, list] of lists) {
		const shown = vi.fn();
		Object.assign(editor.layout.inspector, { state: { editedObject: object }, setEditedObject: shown });
		// While the object is still there, the same call must leave the inspector alone.
		keepSelectionTogether(editor);
		expect(shown).not.toHaveBeenCalled();
		if (list) {
			// Emptying the list takes the object out of the scene without disposing it, so a check
			// for disposal alone would miss it.
			list.length = 0;
		} else {
			object.dispose();
		}
		keepSelectionTogether(editor);
		expect(shown).toHaveBeenCalledExactlyOnceWith(null);
	}
});

test("what an agent changes is shown once the user has let go of the inspector", () => {
	const frames: (() => void)[] = [];
	const draw = () => {
		// splice empties the list first, so a frame requested while drawing waits for the next
		// draw instead of running in this one.
		for (const frame of frames.splice(0)) {
			frame();
		}
	};
	vi.stubGlobal("requestAnimationFrame", (frame: () => void) => frames.push(frame));
	const { editor } = createSelectingEditor();
	const inspector = { state: { editedObject: null }, isInUse: false, refresh: vi.fn() };
	Object.assign(editor.layout, { inspector, animations: { refresh() {} } });
	followEdits(editor);
	noteOtherEdit({ isFromElsewhere: true });
	// Whether the inspector is in use is asked when the frame comes, not when the edit is
	// reported.
	inspector.isInUse = true; // since the edit
	draw();
	// The second edit arrives while the first is still postponed and must not start a wait of its
	// own, so a single refresh follows once the inspector is free.
	noteOtherEdit({ isFromElsewhere: true });
	draw();
	expect(inspector.refresh).not.toHaveBeenCalled();
	inspector.isInUse = false;
	draw();
	expect(inspector.refresh).toHaveBeenCalledOnce();
	// The user's own undo is shown at once.
	inspector.isInUse = true;
	// Without isFromElsewhere the edit doesn't count as shown, so the inspector is refreshed in
	// the next frame even though it is in use.
	noteOtherEdit();
	draw();
	expect(inspector.refresh).toHaveBeenCalledTimes(2);
	// Nothing goes on asking for frames once the postponed refresh is done.
	expect(frames).toEqual([]);
});
