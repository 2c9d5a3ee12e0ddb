import { Fragment } from "react";
import {
	ContextMenuCheckboxItem,
	ContextMenuItem,
	ContextMenuSeparator,
	ContextMenuSub,
	ContextMenuSubContent,
	ContextMenuSubTrigger,
} from "../../../ui/context-menu.tsx";
import type { MenuEntry } from "./asset-kind.ts";

/** Lines of a context menu, with separators between the groups that have any. */
export function MenuGroups({ groups }: { groups: readonly MenuEntry[][] }) {
	return groups
		.filter((group) => group.length > 0)
		.map((group, index) => (
			<Fragment key={group[0]!.text}>
				{index > 0 && <ContextMenuSeparator />}
				{group.map((entry) => (
					<Entry key={entry.text} entry={entry} />
				))}
			</Fragment>
		));
}

function Entry({ entry }: { entry: MenuEntry }) {
	const { text, icon: Icon, groups, isChecked, isDisabled, isDestructive, run } = entry;
	const content = (
		<>
			{Icon && <Icon className={isDestructive ? "text-danger" : undefined} />} {text}
		</>
	);
	if (groups) {
		return (
			<ContextMenuSub>
				<ContextMenuSubTrigger>{content}</ContextMenuSubTrigger>
				<ContextMenuSubContent>
					<MenuGroups groups={groups} />
				</ContextMenuSubContent>
			</ContextMenuSub>
		);
	}
	if (isChecked !== undefined) {
		return (
			<ContextMenuCheckboxItem checked={isChecked} onClick={() => void run?.()}>
				{content}
			</ContextMenuCheckboxItem>
		);
	}
	return (
		<ContextMenuItem disabled={isDisabled} className={isDestructive ? "text-danger" : ""} onClick={() => void run?.()}>
			{content}
		</ContextMenuItem>
	);
}
