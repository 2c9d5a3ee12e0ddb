/*
 * Renders the "Add" submenu of the context menus. The parent decides between two lists: a
 * clustered light container gets two kinds of lights, anything else the groups of add commands
 * that may go below it. Both end in the same items, whose click passes the command and the parent
 * on to `addObject`.
 */
import type { Node } from "korvale";
import { Box, Plus } from "lucide-react";
import { Fragment } from "react";
import type { AddCommand } from "../../../kinds/kind.ts";
import { isClusteredLightContainer } from "../../../tools/guards/nodes.ts";
import { isUndoRedoEnabled } from "../../../tools/undoredo.ts";
import {
	ContextMenuItem,
	ContextMenuSeparator,
	ContextMenuSub,
	ContextMenuSubContent,
	ContextMenuSubTrigger,
} from "../../../ui/context-menu.tsx";
import { addObject, getAddGroups } from "../../commands/add.ts";
import type { EditorWindow } from "../../editor-window.ts";

interface AddProps {
	editor: EditorWindow;
	/** The new objects hang under it; without it they go to the root. */
	parent?: Node | undefined;
}

/** The submenu of add commands in the context menus. */
export function AddMenu(props: AddProps) {
	return (
		<ContextMenuSub>
			<ContextMenuSubTrigger disabled={!isUndoRedoEnabled()}>
				<Plus /> Add
			</ContextMenuSubTrigger>
			<ContextMenuSubContent>
				{isClusteredLightContainer(props.parent) ? <HeldLightItems {...props} /> : <AllItems {...props} />}
			</ContextMenuSubContent>
		</ContextMenuSub>
	);
}

/** The container takes only these kinds of lights. */
function HeldLightItems(props: AddProps) {
	const commands = getAddGroups().flatMap((group) => group.commands);
	// Picked by id, so a light command whose id changes must be changed here, too, or it silently
	// drops out of this menu.
	return <AddItems {...props} commands={commands.filter(({ id }) => ["add-point-light", "add-spot-light"].includes(id))} />;
}

function AllItems(props: AddProps) {
	// Commands without a condition are offered everywhere. The others are asked about the parent,
	// which is undefined at the root.
	const isOffered = ({ offeredBelow }: AddCommand) => !offeredBelow || offeredBelow(props.parent);
	// A group has no id, so its first command's serves as the key. Separators stand between
	// groups, hence none before index 0.
	return getAddGroups({ lightsFirst: true, isOffered }).map(({ commands, menu }, index) => (
		<Fragment key={commands[0]?.id}>
			{index > 0 && <ContextMenuSeparator />}
			{menu ? (
				<ContextMenuSub>
					<ContextMenuSubTrigger>
						<Box /> {menu}
					</ContextMenuSubTrigger>
					<ContextMenuSubContent>
						<AddItems {...props} commands={commands} />
					</ContextMenuSubContent>
				</ContextMenuSub>
			) : (
				<AddItems {...props} commands={commands} />
			)}
		</Fragment>
	));
}

function AddItems({ editor, parent, commands }: AddProps & { commands: readonly AddCommand[] }) {
	return commands.map((command) => (
		<ContextMenuItem key={command.id} onClick={() => addObject(editor, command, parent)}>
			{command.text}
		</ContextMenuItem>
	));
}
