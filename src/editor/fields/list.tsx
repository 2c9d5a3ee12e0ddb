import { Check } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from "../../ui/command.tsx";
import { PopoverButton } from "../../ui/popover-button.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../ui/select.tsx";
import { useBoundValue } from "./bound-value.ts";
import { FieldRow, nameOf } from "./field-row.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";
import type { ValueConversion } from "./value.ts";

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
	/** Where the object stores something else than the items' values. */
	convert?: ValueConversion;
	onChange?: (value: ListValue, oldValue: ListValue) => void;
	/** For screen readers, where another label than its own tells what it is. */
	name?: string;
}

const placeholder = "Select Value...";
const noneItem: EditorInspectorListFieldItem = { key: "__editor_none__", text: "None", value: null };

const keyOf = (item: EditorInspectorListFieldItem) => item.key ?? item.text;

export function EditorInspectorListField(props: EditorInspectorListFieldProps) {
	const { label, tooltip, items, search, hasNullSearchValue, onChange, name = nameOf(label, props.property), ...binding } = props;
	const state = useBoundValue<ListValue | undefined>(binding, undefined);
	const value = state.value ?? null;
	const offered = search && hasNullSearchValue ? [noneItem, ...items] : items;
	const chosen = offered.find((item) => item.value === value);

	const choose = (item: EditorInspectorListFieldItem) => {
		// The select may fire twice before the field is rendered again.
		if (item.value !== (state.value ?? null)) {
			state.change(item.value);
			onChange?.(item.value, value);
			state.commit();
		}
	};

	const List = search ? SearchList : PlainList;
	return (
		<FieldRow label={label} tooltip={tooltip}>
			<List name={name} items={offered} chosen={chosen} onChoose={choose} />
		</FieldRow>
	);
}

const buttonClasses = "field chevron h-6 w-full min-w-0 cursor-default truncate pr-6 pl-2 text-left text-sm";

function Choice({ item }: { item: EditorInspectorListFieldItem | undefined }) {
	if (!item?.icon) {
		return item?.text ?? placeholder;
	}
	return (
		<span className="flex items-center gap-2 [&_svg]:size-4 [&_svg]:shrink-0">
			{item.icon}
			<span className="truncate">{item.text}</span>
		</span>
	);
}

interface ListProps {
	name: string;
	items: readonly EditorInspectorListFieldItem[];
	chosen: EditorInspectorListFieldItem | undefined;
	onChoose: (item: EditorInspectorListFieldItem) => void;
}

/** While closed, this is a plain button that looks like the real select, which takes thirty times as long to mount. */
function PlainList({ name, items, chosen, onChoose }: ListProps) {
	const [isOpen, setOpen] = useState(false);
	const wasOpen = useRef(false);
	if (!isOpen) {
		return (
			<button
				type="button"
				role="combobox"
				aria-label={name}
				aria-expanded={false}
				className={`${buttonClasses} ${chosen ? "" : "text-muted-foreground"}`}
				ref={(button) => {
					// May be called without an element, when the list replaces the button.
					if (button && wasOpen.current) {
						wasOpen.current = false;
						button.focus();
					}
				}}
				onClick={() => setOpen(true)}
				onKeyDown={(event) => {
					if (event.key === "ArrowDown" || event.key === "ArrowUp") {
						event.preventDefault();
						setOpen(true);
					}
				}}
			>
				<Choice item={chosen} />
			</button>
		);
	}
	wasOpen.current = true;
	return (
		<Select
			open
			onOpenChange={setOpen}
			value={chosen ? keyOf(chosen) : ""}
			onValueChange={(key) => onChoose(items.find((item) => keyOf(item) === key)!)}
		>
			<SelectTrigger size="sm" aria-label={name} className="text-sm">
				<SelectValue placeholder={placeholder} />
			</SelectTrigger>
			<SelectContent
				// Otherwise the Enter that chooses an item would also reach the button, which has the focus again by then, and
				// reopen the list.
				onKeyDown={(event) => event.key === "Enter" && event.preventDefault()}
			>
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
	return (
		<PopoverButton
			aria-label={name}
			className={`${buttonClasses} ${chosen && chosen !== noneItem ? "font-semibold" : "text-muted-foreground"}`}
			layer={{ align: "end", className: "z-70 w-64 p-0" }}
			content={(close) => (
				<Command startAt={chosen && keyOf(chosen)}>
					<CommandInput placeholder="Search..." />
					<CommandList>
						<CommandEmpty>No value found.</CommandEmpty>
						{items.map((item) => (
							<CommandItem
								key={keyOf(item)}
								value={keyOf(item)}
								onSelect={() => {
									close();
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
			)}
		>
			<Choice item={chosen} />
		</PopoverButton>
	);
}
