import type { Node } from "korvale";
import { Box, Plus } from "lucide-react";
import { isClusteredLightContainer } from "../../../tools/guards/nodes.ts";
import {
	ContextMenuItem,
	ContextMenuSeparator,
	ContextMenuSub,
	ContextMenuSubContent,
	ContextMenuSubTrigger,
} from "../../../ui/context-menu.tsx";
import { type AddCommand, addCommands, addObject } from "../../commands/add.ts";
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
			<ContextMenuSubTrigger>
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
	const commands = addCommands.light.filter(({ id }) => ["add-point-light", "add-spot-light"].includes(id));
	return <AddItems {...props} commands={commands} />;
}

function AllItems(props: AddProps) {
	return (
		<>
			<AddItems {...props} commands={addCommands.light} />
			<ContextMenuSeparator />
			<AddItems {...props} commands={addCommands.node} />
			<ContextMenuSeparator />
			<ContextMenuSub>
				<ContextMenuSubTrigger>
					<Box /> Meshes
				</ContextMenuSubTrigger>
				<ContextMenuSubContent>
					<AddItems {...props} commands={addCommands.mesh} />
				</ContextMenuSubContent>
			</ContextMenuSub>
			<ContextMenuSeparator />
			<AddItems {...props} commands={addCommands.camera} />
		</>
	);
}

function AddItems({ editor, parent, commands }: AddProps & { commands: AddCommand[] }) {
	return commands.map((command) => (
		<ContextMenuItem key={command.id} onClick={() => addObject(editor, command, parent)}>
			{command.text}
		</ContextMenuItem>
	));
}
