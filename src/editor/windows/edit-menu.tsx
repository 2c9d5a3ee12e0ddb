import type { ReactNode } from "react";
import { reasonOf } from "../../tools/reason.ts";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../ui/context-menu.tsx";
import { MenuGroups } from "../../ui/menu-groups.tsx";
import { toast } from "../../ui/toaster.tsx";
import { toMenuEntries, type WindowCommand } from "./commands.ts";

/** Opens these commands in a context menu. The pressed item has already selected itself. */
export function EditMenu({ commands, children }: { commands: WindowCommand[][]; children: ReactNode }) {
	return (
		<ContextMenu>
			<ContextMenuTrigger asChild>
				<div className="size-full">{children}</div>
			</ContextMenuTrigger>
			<ContextMenuContent className="w-56">
				<Entries commands={commands} />
			</ContextMenuContent>
		</ContextMenu>
	);
}

/** A separate component, so that the commands are only checked when the menu opens. */
const Entries = ({ commands }: { commands: WindowCommand[][] }) => (
	<MenuGroups
		groups={toMenuEntries(commands)}
		report={(error) => toast.error("That could not be done", { description: reasonOf(error) })}
	/>
);
