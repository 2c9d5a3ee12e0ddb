import { type ReactNode, type RefObject, useRef } from "react";
import { DisabledReason } from "./disabled-reason.tsx";
import { focusAfterLayer } from "./focus-after-layer.ts";
import {
	Menubar,
	MenubarCheckboxItem,
	MenubarContent,
	MenubarItem,
	MenubarLabel,
	MenubarMenu,
	MenubarSeparator,
	MenubarShortcut,
	MenubarSub,
	MenubarSubContent,
	MenubarSubTrigger,
	MenubarTrigger,
} from "./menubar.tsx";

/** An item of a menu; null is a separator. */
export type MenuRow = {
	text: string;
	shortcut?: string | undefined;
	disabled?: boolean;
	/** Why it is disabled. */
	disabledReason?: string | null;
	/** Makes it a check item. */
	isChecked?: boolean | undefined;
	/** Called after the menu has closed and the previous element has the focus again. */
	action?: () => unknown;
	rows?: MenuRow[];
	isHeading?: boolean;
} | null;

/** The items, or a function that creates them when the menu opens. It receives the element that had the focus. */
type MenuRows = MenuRow[] | ((focused: Element | null) => MenuRow[]);

interface RowsProps {
	rows: MenuRows;
	focused: RefObject<Element | null>;
	renderRow(row: MenuRow, index: number): ReactNode;
}

const Rows = ({ rows, focused, renderRow }: RowsProps) => (typeof rows === "function" ? rows(focused.current) : rows).map(renderRow);

/**
 * The menu bar of the window. After a menu closes, the previous element gets the focus back, so that flying a camera or typing
 * can continue.
 */
export function MenuBar({ menus }: { menus: [title: string, rows: MenuRows][] }) {
	const focused = useRef<HTMLElement | null>(null);
	const chosen = useRef<MenuRow>(null);

	const rememberFocus = () => {
		const { activeElement } = document;
		if (activeElement instanceof HTMLElement && !activeElement.closest('[role="menubar"], [role="menu"]')) {
			focused.current = activeElement;
		}
	};
	const giveFocusBack = (event: Event) => {
		const row = chosen.current;
		chosen.current = null;
		focusAfterLayer(event, focused.current);
		void row?.action?.();
	};
	const renderRow = (row: MenuRow, index: number): ReactNode => {
		if (!row) {
			return <MenubarSeparator key={index} />;
		}
		const { text, shortcut, disabledReason, disabled = Boolean(disabledReason), isChecked, isHeading, rows } = row;
		if (isHeading) {
			return <MenubarLabel key={text}>{text}</MenubarLabel>;
		}
		if (rows) {
			return (
				<MenubarSub key={text}>
					<MenubarSubTrigger>{text}</MenubarSubTrigger>
					<MenubarSubContent>{rows.map(renderRow)}</MenubarSubContent>
				</MenubarSub>
			);
		}
		const choose = () => {
			chosen.current = row;
		};
		if (isChecked !== undefined) {
			return (
				<MenubarCheckboxItem key={text} disabled={disabled} checked={isChecked} onSelect={choose}>
					{text}
				</MenubarCheckboxItem>
			);
		}
		const item = (
			<MenubarItem key={text} disabled={disabled} onSelect={choose}>
				{text}
				{shortcut && <MenubarShortcut aria-hidden>{shortcut}</MenubarShortcut>}
			</MenubarItem>
		);
		return disabledReason ? (
			<DisabledReason key={text} disabledReason={disabledReason} side="right">
				{item}
			</DisabledReason>
		) : (
			item
		);
	};
	return (
		<Menubar>
			{menus.map(([title, rows]) => (
				<MenubarMenu key={title}>
					<MenubarTrigger onPointerDown={rememberFocus}>{title}</MenubarTrigger>
					<MenubarContent onCloseAutoFocus={giveFocusBack}>
						<Rows rows={rows} focused={focused} renderRow={renderRow} />
					</MenubarContent>
				</MenubarMenu>
			))}
		</Menubar>
	);
}
