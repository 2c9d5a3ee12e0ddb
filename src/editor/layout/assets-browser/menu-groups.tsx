/*
 * Turns groups of menu entries into the lines of a context menu. `MenuGroups` and `Entry` call
 * each other, so submenus may nest to any depth, and the same `report` is handed down to hear of
 * failures at each level.
 */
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

/** Hears of a line whose work failed. */
type Report = (error: unknown) => void;

/** Lines of a context menu, with separators between the groups that have any. */
export function MenuGroups({ groups, report }: { groups: readonly MenuEntry[][]; report: Report }) {
	// Empty groups go before the index is counted, so no separator leads the menu and no two meet.
	// The first entry's text is the key, so groups side by side need different first texts.
	return groups
		.filter((group) => group.length > 0)
		.map((group, index) => (
			<Fragment key={group[0]!.text}>
				{index > 0 && <ContextMenuSeparator />}
				{group.map((entry) => (
					<Entry key={entry.text} entry={entry} report={report} />
				))}
			</Fragment>
		));
}

function Entry({ entry, report }: { entry: MenuEntry; report: Report }) {
	const { text, icon: Icon, groups, isChecked, isDisabled, isDestructive } = entry;
	// Awaiting inside the `try` catches a plain throw and a rejected promise alike.
	const run = async () => {
		try {
			await entry.run?.();
		} catch (error) {
			report(error);
		}
	};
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
					<MenuGroups groups={groups} report={report} />
				</ContextMenuSubContent>
			</ContextMenuSub>
		);
	}
	// False still makes a checkbox, an unticked one; leaving the field out makes a plain line.
	if (isChecked !== undefined) {
		return (
			<ContextMenuCheckboxItem checked={isChecked} onClick={run}>
				{content}
			</ContextMenuCheckboxItem>
		);
	}
	return (
		<ContextMenuItem disabled={isDisabled} className={isDestructive ? "text-danger" : ""} onClick={run}>
			{content}
		</ContextMenuItem>
	);
}
