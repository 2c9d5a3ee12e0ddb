/*
 * Draws a field that picks one of several items and writes its value into a property of the bound
 * object. The field looks up the item that matches the bound value and passes it, with the list,
 * to either a plain select or a popover with a search box. Both report a pick through the same
 * callback, which writes the value, tells the owner and then commits the undo entry.
 */
import { Check, ChevronsUpDown } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from "../../../../ui/command.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../../../ui/popover.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../../ui/select.tsx";
import { useBoundValue } from "./bound-value.ts";
import { FieldRow, nameOf } from "./field-row.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";

export type ListValue = string | number | null;

export interface EditorInspectorListFieldItem {
	text: string;
	/** Written into the object. */
	value: ListValue;
	icon?: ReactNode;
	/** Where two items have the same text. */
	key?: string;
}

export interface EditorInspectorListFieldProps extends EditorInspectorFieldOptions {
	items: readonly EditorInspectorListFieldItem[];
	/** For long lists: a field to search in. */
	search?: boolean;
	/** Offers "None", whose value is null, above the items. Only with `search`. */
	hasNullSearchValue?: boolean;
	onChange?: (value: ListValue, oldValue: ListValue) => void;
}

const placeholder = "Select Value...";
/**
 * One shared object, because `SearchList` recognises it by identity to show it muted.
 */
const noneItem: EditorInspectorListFieldItem = { key: "__editor_none__", text: "None", value: null };

/**
 * Has to be unique within a list: if two items had the text "Wood" and no key, `PlainList` would
 * choose the first for both.
 */
const keyOf = (item: EditorInspectorListFieldItem) => item.key ?? item.text;

export function EditorInspectorListField(props: EditorInspectorListFieldProps) {
	const { label, tooltip, items, search, hasNullSearchValue, onChange, ...binding } = props;
	const state = useBoundValue<ListValue | undefined>(binding, undefined);
	// A property that isn't set counts as null, so it shows "None" where that is offered.
	const value = state.value ?? null;
	const offered = search && hasNullSearchValue ? [noneItem, ...items] : items;
	// Compared strictly, so a stored 1 doesn't match an item whose value is "1". Without a match
	// the placeholder shows.
	const chosen = offered.find((item) => item.value === value);

	const choose = (item: EditorInspectorListFieldItem) => {
		// Picking the current item again neither notifies the owner nor adds an undo entry.
		if (item.value !== value) {
			state.change(item.value);
			// Runs after the write, so the owner finds the new value in the object. `value` is
			// still the one from this render: going from 1 to 2 passes (2, 1), and the commit then
			// registers the step from 1 to 2.
			onChange?.(item.value, value);
			state.commit();
		}
	};

	const List = search ? SearchList : PlainList;
	return (
		<FieldRow label={label} tooltip={tooltip}>
			<List name={nameOf(label, binding.property)} items={offered} chosen={chosen} onChoose={choose} />
		</FieldRow>
	);
}

interface ListProps {
	name: string;
	items: readonly EditorInspectorListFieldItem[];
	chosen: EditorInspectorListFieldItem | undefined;
	onChoose: (item: EditorInspectorListFieldItem) => void;
}

/**
 * The select reports only a key, which is turned back into its item. The keys come from the same
 * `items`, so the lookup finds one.
 */
function PlainList({ name, items, chosen, onChoose }: ListProps) {
	return (
		<Select value={chosen ? keyOf(chosen) : ""} onValueChange={(key) => onChoose(items.find((item) => keyOf(item) === key)!)}>
			<SelectTrigger size="sm" aria-label={name} className="text-sm">
				<SelectValue placeholder={placeholder} />
			</SelectTrigger>
			<SelectContent>
				{items.map((item) => (
					<SelectItem key={keyOf(item)} value={keyOf(item)}>
						{item.icon}
						{item.text}
					</SelectItem>
				))}
			</SelectContent>
		</Select>
	);
}

function SearchList({ name, items, chosen, onChoose }: ListProps) {
	const [open, setOpen] = useState(false);
	return (
		<Popover open={open} onOpenChange={setOpen}>
			<PopoverTrigger
				aria-label={name}
				className="flex h-6 w-full min-w-0 cursor-default items-center gap-2 rounded-md border border-input bg-field px-2 text-left text-sm hover:border-muted-foreground/60 [&_svg]:size-4 [&_svg]:shrink-0"
			>
				{chosen?.icon}
				<span className={`grow truncate ${chosen && chosen !== noneItem ? "font-semibold" : "text-muted-foreground"}`}>
					{chosen?.text ?? placeholder}
				</span>
				<ChevronsUpDown className="size-3.5! text-muted-foreground" />
			</PopoverTrigger>
			<PopoverContent align="end" className="w-64 min-w-(--radix-popover-trigger-width) p-0">
				<Command startAt={chosen && keyOf(chosen)}>
					<CommandInput placeholder="Search..." />
					<CommandList>
						<CommandEmpty>No value found.</CommandEmpty>
						{items.map((item) => (
							<CommandItem
								key={keyOf(item)}
								value={keyOf(item)}
								onSelect={() => {
									// The popover's state is controlled here, so a pick has to
									// close it, even a pick of the current item, for which nothing
									// is written.
									setOpen(false);
									onChoose(item);
								}}
							>
								{item.icon}
								<span className="grow truncate">{item.text}</span>
								{item === chosen && <Check />}
							</CommandItem>
						))}
					</CommandList>
				</Command>
			</PopoverContent>
		</Popover>
	);
}
