import type { LucideIcon } from "lucide-react";
import { Fragment } from "react";
import {
	ContextMenuCheckboxItem,
	ContextMenuItem,
	ContextMenuSeparator,
	ContextMenuShortcut,
	ContextMenuSub,
	ContextMenuSubContent,
	ContextMenuSubTrigger,
} from "./context-menu.tsx";

/** An item of a context menu. With `groups`, it opens a submenu. */
export interface MenuEntry {
	text: string;
	icon?: LucideIcon;
	run?(keys: { shiftKey: boolean }): unknown;
	groups?: MenuEntry[][];
	/** The keys that do the same. */
	shortcut?: string | undefined;
	/** Makes it a check item. */
	isChecked?: boolean;
	isDisabled?: boolean;
	isDestructive?: boolean;
}

/** Called when the action of an item fails. */
type Report = (error: unknown) => void;

/** The items of a context menu, with separators between the groups that aren't empty. */
export function MenuGroups({ groups, report }: { groups: readonly MenuEntry[][]; report: Report }) {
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
	const { text, icon: Icon, groups, shortcut, isChecked, isDisabled, isDestructive } = entry;
	const run = async (keys: { shiftKey: boolean }) => {
		try {
			await entry.run?.(keys);
		} catch (error) {
			report(error);
		}
	};
	const content = (
		<>
			{Icon && <Icon className={isDestructive ? "text-danger" : undefined} />} {text}
			{shortcut && <ContextMenuShortcut aria-hidden>{shortcut}</ContextMenuShortcut>}
		</>
	);
	if (groups) {
		return (
			<ContextMenuSub>
				<ContextMenuSubTrigger disabled={isDisabled}>{content}</ContextMenuSubTrigger>
				<ContextMenuSubContent>
					<MenuGroups groups={groups} report={report} />
				</ContextMenuSubContent>
			</ContextMenuSub>
		);
	}
	if (isChecked !== undefined) {
		return (
			<ContextMenuCheckboxItem checked={isChecked} disabled={isDisabled} onClick={run}>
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
