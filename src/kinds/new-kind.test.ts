/*
 * Takes a beacon, an object whose class comes from the test support, through the editor's own
 * functions: tree, edits, undo, menus, icons, camera and scene folder. Each test starts with a new
 * scene that holds a hill and a beacon side by side. Most results are read through `show`, which
 * writes the tree as one line of text, so that a wrong parent or order shows at once.
 */
import { FreeCamera, type Node, TransformNode, Vector3 } from "korvale";
import { renderToStaticMarkup } from "react-dom/server";
import { beforeEach, expect, test, vi } from "vitest";
import { Beacon } from "../../tests/support/beacon.ts";
import { openScene, project, scenePath, startWithSceneFolder, trouble } from "../../tests/support/scene-folder.ts";
import { createSelectingEditor, type SelectingEditor } from "../../tests/support/selecting-editor.ts";
import { findCommand } from "../editor/commands.ts";
import { cloneObjects } from "../editor/edits/clone.tsx";
import { pasteCopies, pasteCutNodes } from "../editor/edits/paste.ts";
import { removeNodes } from "../editor/edits/remove.ts";
import { renameObject } from "../editor/edits/rename.ts";
import { setNewParentForGraphSelectedNodes } from "../editor/edits/reparent.ts";
import { toggleEnabled } from "../editor/edits/switches.ts";
import { EditorGraphIcon } from "../editor/layout/graph/icon.tsx";
import { getRowName } from "../editor/layout/graph/label.tsx";
import { SceneTree } from "../editor/layout/graph/scene-tree.ts";
import { focusObject } from "../editor/layout/preview/cameras.ts";
import { KindIcon, listWithIcons } from "../editor/layout/preview/overlays/icons.tsx";
import { getNativeMenuOptions } from "../editor/layout/toolbar/menus.ts";
import type { Editor } from "../editor/main.tsx";
import { saveScene } from "../project/save/scene.ts";
import { clearUndoRedo, redo, undo } from "../tools/undoredo.ts";
import { getKind } from "./index.ts";

// Runs ahead of the imports, so that modules which reach for `window` or `document` while they
// load find them.
vi.hoisted(() => {
	const body = { style: { pointerEvents: "" } };
	Object.assign(globalThis, { window: new EventTarget(), document: Object.assign(new EventTarget(), { body }) });
});
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("sonner", () => ({ toast: {} }));
vi.mock("../project/progress.tsx", () => import("../../tests/support/progress.ts"));
// Sets the final values at once. The camera test can therefore look at the target right after the
// call, without waiting for an animation.
vi.mock("../tools/animation/tween.ts", () => ({
	Tween: { create: (target: object, _: number, values: object) => Object.assign(target, values) },
}));

startWithSceneFolder();

let window: SelectingEditor;
let hill: TransformNode;
let beacon: Beacon;

beforeEach(() => {
	// The history belongs to the module, not to the editor made below. Without this, an undo could
	// reach into an earlier test.
	clearUndoRedo();
	window = createSelectingEditor();
	hill = new TransformNode("hill", window.scene);
	beacon = new Beacon("beacon", window.scene);
	beacon.position.set(5, 0, 0);
});

const tree = new SceneTree();
const everything = { search: "", showOnlyLights: false, showOnlyDecals: false, showOnlyScriptAttached: false, hideInstancedMeshes: false };

/** The rows of what the user has made, children in brackets. */
function show(search = ""): string {
	// One tree serves all tests, so it is brought up to date with the current scene before its
	// rows are read.
	tree.update(window.scene, undefined, { ...everything, search });
	// A beacon under the hill gives "hill(beacon)", and one beside it "hill beacon".
	const list = (rows: typeof tree.rows): string =>
		rows.map((row) => getRowName(row) + (row.childNodes ? `(${list(row.childNodes)})` : "")).join(" ");
	// Leaves out the first row and the container for clustered lights, which are not the user's
	// work.
	return list(tree.rows.slice(1).filter(({ nodeData }) => nodeData !== window.editor.layout.preview.clusteredLightContainer));
}

test("it stands in the tree with its icon, is found, renamed and hidden", () => {
	expect([show(), show("bea")]).toEqual(["hill beacon", "beacon"]);
	// The rows are still those of the search for "bea", the last call of `show`, and the beacon is
	// the last of them.
	const row = tree.rows.at(-1)!;
	expect(renderToStaticMarkup(EditorGraphIcon({ editor: window.editor, row }))).toContain("lucide-flame");
	renameObject(beacon, "lighthouse");
	toggleEnabled(window.editor, beacon);
	expect([show(), beacon.isEnabled()]).toEqual(["hill lighthouse", false]);
});

test("it is copied, pasted, moved to another parent, removed and brought back", () => {
	const { editor, select, scene } = window;
	pasteCopies(editor, [beacon], hill, false);
	expect(show()).toBe("hill(beacon (Clone)) beacon");
	// The copy has to be a real beacon, not a plain transform node, and needs an id of its own.
	expect([hill.getChildren()[0]!.getClassName(), hill.getChildren()[0]!.id === beacon.id]).toEqual(["Beacon", false]);
	undo();
	cloneObjects(editor, [beacon], {});
	expect(show()).toBe("hill beacon beacon (Clone)");
	undo();
	// Unlike the copies before, this moves the beacon itself, so no second one appears.
	pasteCutNodes(editor, [beacon], hill, false);
	expect(show()).toBe("hill(beacon)");
	// The next two edits take their nodes from the selection, not from an argument.
	select(beacon);
	setNewParentForGraphSelectedNodes(editor, scene, true);
	expect(show()).toBe("hill beacon");
	removeNodes(editor);
	expect([show(), scene.transformNodes]).toEqual(["hill", [hill]]);
	undo();
	// The beacon must come back at its old place in the scene's list, after the hill. The array
	// comparison would fail on another order.
	expect([show(), scene.transformNodes]).toEqual(["hill beacon", [hill, beacon]]);
	redo();
	expect(show()).toBe("hill");
});

test("menus and palette add it", () => {
	const editor = Object.assign(window.editor, { state: { openedTabs: [] as string[] } }) as Editor; // with what these commands use
	expect(getNativeMenuOptions(editor).add.flat()).toContainEqual({ id: "add-beacon", text: "Beacon" });
	findCommand("add-beacon")!.run(editor);
	expect(show()).toBe("hill beacon New Beacon");
	// One undo is enough to take the new beacon away again.
	undo();
	expect(show()).toBe("hill beacon");
});

test("the viewport shows its picture, and turns to it", () => {
	expect(listWithIcons(window.scene)).toContain(beacon);
	expect(renderToStaticMarkup(KindIcon({ node: beacon as Node }))).toBe("🔥");
	const camera = new FreeCamera("eye", Vector3.Zero(), window.scene);
	window.scene.activeCamera = camera;
	focusObject(window.scene, beacon);
	// The camera stands at the origin and the beacon at (5, 0, 0). The target has to land on the
	// beacon itself, within 0.005 units, so looking in its direction is not enough.
	expect(Vector3.Distance(camera.target, beacon.position)).toBeCloseTo(0);
});

test("a scene folder stores it and gives it back, under its parent", async () => {
	beacon.parent = hill;
	beacon.power = 7;
	expect(await saveScene(window.editor, project(), scenePath())).toBe(true);
	const other = await openScene();
	// The id survives the round trip, so it finds the beacon in the newly opened scene.
	const found = other.scene.getTransformNodeById(beacon.id)!;
	expect(found).toBeInstanceOf(Beacon);
	expect([found, found.parent?.name]).toEqual([expect.objectContaining({ name: "beacon", power: 7 }), "hill"]);
	expect(trouble(other.lines)).toEqual([]);
});

test("a class without a kind is reported once", () => {
	const error = vi.spyOn(console, "error").mockImplementation(() => {});
	const stranger = { getClassName: () => "Stranger" };
	expect([getKind(stranger), getKind(stranger)]).toEqual([undefined, undefined]);
	// Two questions about the same class give a single message, which names the class.
	expect(error.mock.calls).toEqual([[expect.stringContaining('"Stranger"')]]);
	error.mockRestore();
});
