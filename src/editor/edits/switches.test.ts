/*
 * Checks the switches of the scene tree against a real scene: which objects take a new state, what
 * is recorded for undo and what counts as unsaved. The undo stack and the unsaved state belong to
 * a module, so they carry over from one test to the next.
 */
import { MeshBuilder, TransformNode } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import { expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { isNodeLocked, isNodeSerializable } from "../../tools/node/metadata.ts";
import { clearUndoRedo, hasUnsavedEdits, onEditedObservable, stack, undo } from "../../tools/undoredo.ts";
import { toggleEnabled, toggleLocked, toggleMenu, toggleSerializable } from "./switches.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("a menu that is switched off for the view leaves nothing to save, a mesh does", () => {
	const { editor, scene } = createSelectingEditor();
	const { layer } = AdvancedDynamicTexture.CreateFullscreenUI("menu", true, scene);
	const hear = vi.fn();
	onEditedObservable.add(hear);
	toggleMenu(layer);
	expect([layer.isEnabled, hasUnsavedEdits(), hear.mock.calls.length], "the tree is to show it").toEqual([false, false, 1]);
	toggleEnabled(editor, MeshBuilder.CreateBox("box", {}, scene));
	expect(hasUnsavedEdits()).toBe(true);
});

// Each reader gives true for a fresh node and false once switched, which is why the locked state
// is negated.
test.each([
	[toggleEnabled, (node: TransformNode) => node.isEnabled(false)],
	[toggleSerializable, isNodeSerializable],
	[toggleLocked, (node: TransformNode) => !isNodeLocked(node)],
])("%o on closed groups leaves the parts inside as they are, and is one undo step", (toggle, read) => {
	// The box switched in the test before left a step on the stack, which would spoil the count of
	// one.
	clearUndoRedo();
	const { editor, scene, select } = createSelectingEditor();
	const groups = ["house", "barn"].map((name) => new TransformNode(name, scene));
	const parts = groups.map((group) => {
		const part = new TransformNode("roof", scene);
		part.parent = group;
		return part;
	});
	// Parts are selected along with their groups, as a range over closed rows does.
	select(...groups, ...parts);
	toggle(editor, groups[0]!);
	expect([groups.map(read), parts.map(read), stack.length]).toEqual([[false, false], [true, true], 1]);
	undo();
	expect(groups.map(read)).toEqual([true, true]);
});

test("a click on the icon of a hidden part shows it, also if its group is selected, too", () => {
	const { editor, scene, select } = createSelectingEditor();
	const [group, part] = [new TransformNode("house", scene), new TransformNode("roof", scene)];
	part.parent = group;
	// The group stays enabled, so only the part's own state hides it. The click must reach the
	// part although the uppermost selected object is the group.
	part.setEnabled(false);
	select(group, part);
	toggleEnabled(editor, part);
	expect(part.isEnabled()).toBe(true);
});
