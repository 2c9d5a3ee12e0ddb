/*
 * Computes the context menu of one object from its kind, the current selection, the clipboard and
 * whether a game runs. An entry that doesn't apply to the object evaluates to false and is
 * filtered out at the end, while isDisabled keeps an entry in the menu without letting it run.
 * These conditions are evaluated once, when the menu is built. Some run functions use the
 * selection captured at that time, others leave it to the graph to read its selection on the
 * click.
 */
import type { Node } from "korvale";
import { getKind } from "../../../kinds/index.ts";
import { exportNode, exportScene } from "../../../project/export/korvale-files.ts";
import { isGameRunning } from "../../../tools/activity.ts";
import { isLight, isMesh, isNode } from "../../../tools/guards/nodes.ts";
import { isScene } from "../../../tools/guards/scene.ts";
import { isClusteredLight } from "../../../tools/light/cluster.ts";
import { isNodeLocked, isNodeSerializable } from "../../../tools/node/metadata.ts";
import type { MenuEntry } from "../../../ui/menu-groups.tsx";
import { getCommandKeys } from "../../commands.ts";
import { showUpdateResourcesFromAsset } from "../../dialogs/update-resources/update-resources.tsx";
import { cloneWithOptions, createInstance } from "../../edits/clone.tsx";
import { listMergeable, mergeMeshes } from "../../edits/merge-meshes.ts";
import { removeNodes } from "../../edits/remove.ts";
import { toggleLocked, toggleSerializable } from "../../edits/switches.ts";
import { listUppermost } from "../../edits/uppermost.ts";
import type { GraphObject } from "../../graph-object.ts";
import type { Editor } from "../../main.tsx";
import { getAddEntry } from "./add-entry.ts";

/** The items of an object's context menu, in groups. Most apply to the selection, which includes the object after the right click. */
export function getMenuGroups(editor: Editor, object: GraphObject): MenuEntry[][] {
	const { graph, preview } = editor.layout;
	const { clipboard } = graph;
	const kind = getKind(object);
	// Either false or the object with its narrowed type, so that "node && {...}" below gives an
	// entry or false.
	const node = isNode(object) && object;
	const mesh = isMesh(object) && object;
	const selected = graph.getSelectedNodes().map((row) => row.nodeData);
	// One node among the selected objects is enough for Cut and the two flags, even if the clicked
	// object is something else.
	const hasNodes = selected.some(isNode);
	const copied = listUppermost(selected).filter((object) => getKind(object)?.clone);
	const isExperimental = editor.state.enableExperimentalFeatures;
	// An object without a known kind counts as a thing: it can be removed, and its Clone entry is
	// shown but disabled.
	const isThing = !kind?.isOnly;
	// Objects inside another one are copied with that.
	const canBeCopied = isThing && !kind?.getHolder;
	const hasFlags = canBeCopied && !kind?.owner;
	// In a running game, objects can't be added or removed.
	const isFixed = isGameRunning();
	// An object whose kind is marked isOnly can hold others without being a node. Anything else
	// must be a node whose kind isn't closed, and a light in the cluster holds nothing.
	const canHold = !isThing || (node && !kind?.isClosed && !(isLight(node) && isClusteredLight(node, editor)));

	const groups: (MenuEntry | false)[][] = [
		[node && { text: "Focus", shortcut: getCommandKeys("focus-selection"), run: () => preview.focusObject(node) }],
		[
			mesh && {
				text: "Create Instance",
				isDisabled: isFixed,
				// Meshes are picked before the uppermost ones. The other way round, a selected
				// group above a selected mesh would take its place, and the filter would then
				// leave nothing to make an instance of.
				run: () => createInstance(editor, ...listUppermost(selected.filter(isMesh))),
			},
			mesh && listMergeable(selected).length > 1 && { text: "Merge meshes...", run: () => mergeMeshes(editor, selected, mesh.parent) },
			isThing && { text: "Clone", isDisabled: isFixed || !kind?.clone, run: () => cloneWithOptions(editor, copied) },
		],
		[
			canBeCopied && {
				text: "Copy",
				shortcut: getCommandKeys("copy"),
				isDisabled: !selected.some((object) => getKind(object)?.clone),
				run: () => graph.copySelectedNodes(),
			},
			canBeCopied && { text: "Cut", shortcut: getCommandKeys("cut"), isDisabled: !hasNodes, run: () => graph.cutSelectedNodes() },
			node && {
				text: "Paste",
				shortcut: getCommandKeys("paste"),
				isDisabled: isFixed || clipboard.isEmpty,
				// Shift is read from the click that chooses the entry, not from the one that
				// opened the menu.
				run: ({ shiftKey }) => graph.pasteSelectedNodes(node, shiftKey),
			},
		],
		[
			node && { text: "Copy Transform", run: () => graph.copySelectedNodeTransform(node) },
			node && {
				text: "Paste Transform",
				isDisabled: isFixed || !clipboard.hasTransform,
				run: () => graph.pasteSelectedNodeTransform(node),
			},
		],
		[
			isExperimental && node && { text: "Export Node (.korvale)", run: () => exportNode(editor, node) },
			isExperimental && node && { text: "Update Resources...", run: () => showUpdateResourcesFromAsset(editor, node) },
			isExperimental && isScene(object) && { text: "Export Scene (.korvale)", run: () => exportScene(editor) },
		],
		[canHold && getAddEntry(editor, isScene(object) ? undefined : (object as Node))], // only nodes and the container are left
		[
			hasFlags && { text: "Locked", isChecked: isNodeLocked(object), isDisabled: !hasNodes, run: () => toggleLocked(editor, object) },
			hasFlags && {
				text: "Do not serialize",
				isChecked: !isNodeSerializable(object),
				isDisabled: !hasNodes,
				run: () => toggleSerializable(editor, object),
			},
		],
		[isThing && { text: "Remove", isDestructive: true, isDisabled: isFixed, run: () => removeNodes(editor) }],
	];
	// All eight groups are returned, even those left without entries, so the receiver has to cope
	// with empty arrays.
	return groups.map((group) => group.filter((entry) => entry !== false));
}
