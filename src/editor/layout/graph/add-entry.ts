/*
 * Builds the "Add" submenu as plain data. A clustered light container gets a single group of the
 * commands marked `isForCluster`; any other parent, or none, gets the regular groups without the
 * commands that refuse that parent.
 */
import type { Node } from "korvale";
import { Box, Plus } from "lucide-react";
import type { AddCommand } from "../../../kinds/kind.ts";
import { isGameRunning } from "../../../tools/activity.ts";
import { isClusteredLightContainer } from "../../../tools/guards/nodes.ts";
import type { MenuEntry } from "../../../ui/menu-groups.tsx";
import { addObject, getAddGroups } from "../../commands/add.ts";
import type { EditorWindow } from "../../editor-window.ts";

/** The submenu of add commands. The new objects hang under `parent`; without it they go to the root. */
export function getAddEntry(editor: EditorWindow, parent?: Node): MenuEntry {
	const toEntry = (command: AddCommand): MenuEntry => ({ text: command.text, run: () => addObject(editor, command, parent) });
	// A command without `offeredBelow` fits everywhere; the others are asked, with undefined
	// standing for the root.
	const isOffered = ({ offeredBelow }: AddCommand) => !offeredBelow || offeredBelow(parent);
	const held = () => getAddGroups().flatMap(({ commands }) => commands.filter(({ isForCluster }) => isForCluster));
	const groups = isClusteredLightContainer(parent)
		? [held().map(toEntry)]
		: getAddGroups({ lightsFirst: true, isOffered }).map(({ commands, menu }) => {
				const entries = commands.map(toEntry);
				// A group with a menu name becomes one entry that opens its commands a level
				// deeper.
				return menu ? [{ text: menu, icon: Box, groups: [entries] }] : entries;
			});
	return { text: "Add", icon: Plus, isDisabled: isGameRunning(), groups };
}
