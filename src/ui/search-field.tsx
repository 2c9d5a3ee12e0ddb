/*
 * Draws a search input with an icon inside its left edge. The text lives in the parent, which gets
 * each edit as a string and must pass it back as `value`.
 */
import { Search } from "lucide-react";
import { cn } from "./class-names.ts";
import { Input } from "./input.tsx";

interface SearchFieldProps {
	/** For screen readers: what is searched. */
	label: string;
	placeholder?: string;
	value: string;
	onChange(text: string): void;
	className?: string;
}

/** The search field of all panels. */
export function SearchField({ label, placeholder = "Search...", value, onChange, className }: SearchFieldProps) {
	// The icon lets clicks through to the input. It ends at 1.5rem (0.5 offset, 1 wide), before
	// the text at 2rem.
	return (
		<div className={cn("relative w-full min-w-0", className)}>
			<Search className="pointer-events-none absolute top-1.5 left-2 size-4 text-muted-foreground" aria-hidden />
			<Input
				type="search"
				aria-label={label}
				placeholder={placeholder}
				className="pl-8"
				value={value}
				onChange={(event) => onChange(event.currentTarget.value)}
			/>
		</div>
	);
}
