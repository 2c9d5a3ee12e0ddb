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
import {
	type EditorCommand,
	getCameraCommands,
	getLightCommands,
	getMeshCommands,
	getNodeCommands,
} from "../../dialogs/command-palette/commands.ts";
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
function HeldLightItems({ editor, parent }: AddProps) {
	const commands = getLightCommands(editor, parent).filter(({ key }) => ["add-point-light", "add-spot-light"].includes(key));
	return <CommandItems commands={commands} />;
}

function AllItems({ editor, parent }: AddProps) {
	return (
		<>
			<CommandItems commands={getLightCommands(editor, parent)} />
			<ContextMenuSeparator />
			<CommandItems commands={getNodeCommands(editor, parent)} />
			<ContextMenuSeparator />
			<ContextMenuSub>
				<ContextMenuSubTrigger>
					<Box /> Meshes
				</ContextMenuSubTrigger>
				<ContextMenuSubContent>
					<CommandItems commands={getMeshCommands(editor, parent)} />
				</ContextMenuSubContent>
			</ContextMenuSub>
			<ContextMenuSeparator />
			<CommandItems commands={getCameraCommands(editor, parent)} />
		</>
	);
}

function CommandItems({ commands }: { commands: EditorCommand[] }) {
	return commands.map((command) => (
		<ContextMenuItem key={command.key} disabled={command.disabled} onClick={() => void command.action()}>
			{command.text}
		</ContextMenuItem>
	));
}
