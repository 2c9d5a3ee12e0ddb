/*
 * Draws one field for each filter that a service defines and reports changes upwards, without
 * keeping the filters itself. A value travels down from SearchFilters through FilterField to the
 * control that fits its type. A change travels back the same way, and SearchFilters merges it into
 * a new object with the other filters. Typed fields hold their text in the input until it is left.
 */
import { useId } from "react";
import type { FilterValue, MarketplaceFilters, MarketplaceSearchFilter } from "../../../marketplace/records.ts";
import { Button } from "../../../ui/button.tsx";
import { Input } from "../../../ui/input.tsx";
import { Label } from "../../../ui/label.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../ui/select.tsx";
import { Switch } from "../../../ui/switch.tsx";
import { leaveWithEnter } from "../../fields/leave-with-enter.ts";

interface FiltersProps {
	definitions: readonly MarketplaceSearchFilter[];
	filters: MarketplaceFilters;
	/**
	 * Gets the complete set of filters, not just the changed one.
	 */
	onChange(filters: MarketplaceFilters): void;
	onReset(): void;
}

/** What narrows a search, beside its text. */
export const SearchFilters = ({ definitions, filters, onChange, onReset }: FiltersProps) => (
	<div className="flex flex-col gap-2">
		{definitions.map((definition) => (
			<FilterField
				key={definition.id}
				definition={definition}
				value={filters[definition.id]}
				onChange={(value) => onChange({ ...filters, [definition.id]: value })}
			/>
		))}
		<Button variant="secondary" size="sm" onClick={onReset}>
			Reset Filters
		</Button>
	</div>
);

interface FieldProps {
	definition: MarketplaceSearchFilter;
	value: FilterValue;
	/**
	 * Undefined means that the filter isn't set, as when a number field is emptied.
	 */
	onChange(value: FilterValue): void;
}

function FilterField({ definition, value, onChange }: FieldProps) {
	// Ties the label to whichever control is drawn, so that clicking the label reaches it.
	const id = useId();
	return (
		<div className="grid grid-cols-2 items-center gap-2">
			<Label htmlFor={id}>{definition.label}</Label>
			<FilterControl id={id} definition={definition} value={value} onChange={onChange} />
		</div>
	);
}

function FilterControl({ id, definition, value, onChange }: FieldProps & { id: string }) {
	const { type, options = [], min, step, placeholder } = definition;
	switch (type) {
		case "select":
			// With the values "a" and "b", a stored "b" is found at index 1 and shown as "1";
			// choosing that item turns "1" back into options[1].value. A value that no option has
			// gives "-1", which matches no item.
			return (
				// An option of this list can't have an empty value, so indices stand for them.
				<Select
					value={String(options.findIndex((option) => option.value === value))}
					onValueChange={(index) => onChange(options[Number(index)]!.value)}
				>
					<SelectTrigger id={id}>
						<SelectValue />
					</SelectTrigger>
					<SelectContent>
						{options.map(({ label }, index) => (
							<SelectItem key={label} value={String(index)}>
								{label}
							</SelectItem>
						))}
					</SelectContent>
				</Select>
			);
		case "boolean":
			// Anything but true, including a filter not set yet, shows as off.
			return <Switch id={id} checked={value === true} onCheckedChange={onChange} />;
		case "number":
			// The empty text is handled apart because Number("") is 0, which would filter by zero
			// instead of not at all.
			return (
				<TypedFilter
					id={id}
					type="number"
					min={min}
					step={step}
					text={value === undefined ? "" : String(value)}
					onEnter={(text) => onChange(text === "" ? undefined : Number(text))}
				/>
			);
		case "multi-select": {
			const texts = Array.isArray(value) ? value : [];
			// Parts that are blank after trimming become empty arrays, which flatMap drops: "wood,
			// , stone," gives ["wood", "stone"].
			const split = (text: string) => text.split(",").flatMap((part) => part.trim() || []);
			return <TypedFilter id={id} placeholder={placeholder} text={texts.join(", ")} onEnter={(text) => onChange(split(text))} />;
		}
	}
}

/**
 * Both value props are left out because the input is uncontrolled and starts from `text`. As
 * `text` is also its key, a new value from outside replaces the input and whatever was typed in
 * it.
 */
interface TypedFilterProps extends Omit<React.ComponentProps<"input">, "value" | "defaultValue"> {
	text: string;
	onEnter(text: string): void;
}

/** Each change starts a request, so it only applies when the field is left or Enter is pressed. */
const TypedFilter = ({ text, onEnter, ...props }: TypedFilterProps) => (
	<Input
		key={text}
		{...props}
		defaultValue={text}
		onBlur={({ currentTarget: input }) => {
			// Values between two steps are fine, too.
			if (input.validity.badInput || input.validity.rangeUnderflow) {
				// For input that isn't a number the browser reports an empty value, which would
				// pass for a cleared filter without this check.
				input.value = text; // it would stand there as if it counted
			} else if (input.value !== text) {
				// Skipped when the text is unchanged, so that merely passing through the field
				// starts no request.
				onEnter(input.value);
			}
		}}
		onKeyDown={leaveWithEnter}
		onKeyUp={leaveWithEnter}
	/>
);
