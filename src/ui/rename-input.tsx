import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from "react";
import { isDarwin } from "../tools/os.ts";

interface RenameInputProps {
	name: string;
	/** If several inputs are open, the first one has the focus. */
	isActive: boolean;
	/** Called once: with the new text, or with null when cancelled. `goOn`: the next input gets the focus. */
	onEnd(text: string | null, goOn: boolean): void;
}

/** Enter, Tab and losing the focus accept the text, Escape cancels. */
export function RenameInput({ name, isActive, onEnd }: RenameInputProps) {
	const input = useRef<HTMLInputElement>(null);
	const typed = useRef(name);
	// The input also loses the focus when it is removed.
	const hasEnded = useRef(false);
	// Selected before the first paint, because the user may type as soon as the input is visible.
	useLayoutEffect(() => {
		if (isActive) {
			input.current?.focus();
			input.current?.select();
		}
	}, [isActive]);

	const end = (text: string | null, goOn: boolean) => {
		if (!hasEnded.current) {
			hasEnded.current = true;
			onEnd(text, goOn);
		}
	};
	// An input that is scrolled out of view is removed. Its text is accepted.
	const leave = useRef(() => {});
	leave.current = () => typed.current !== name && end(typed.current, false);
	useEffect(() => () => void leave.current(), []);
	const press = (event: KeyboardEvent<HTMLInputElement>) => {
		const keeps = event.key === "Enter" || event.key === "Tab";
		const drops = event.key === "Escape" || (event.key === "F2" && !isDarwin());
		if (event.nativeEvent.isComposing || !(keeps || drops)) {
			return;
		}
		// Otherwise, Enter would start renaming again.
		event.stopPropagation();
		event.preventDefault();
		// The key that has started the renaming may still be held down.
		if (!event.repeat) {
			end(keeps ? event.currentTarget.value : null, keeps);
			// Gives the focus back.
			event.currentTarget.closest<HTMLElement>("[role=tree], [role=listbox]")?.focus({ preventScroll: true });
		}
	};
	const keep = (event: { stopPropagation(): void }) => event.stopPropagation();
	return (
		<input
			ref={input}
			aria-label="Name"
			defaultValue={name}
			className="h-5 min-w-0 flex-1 rounded-sm border border-ring bg-field px-1 outline-none"
			onChange={(event) => {
				typed.current = event.currentTarget.value;
			}}
			onKeyDown={press}
			// Another window only borrows the focus.
			onBlur={(event) => document.hasFocus() && end(event.currentTarget.value, false)}
			onClick={keep}
			onDoubleClick={keep}
			onCopy={keep}
			onCut={keep}
			onPaste={keep}
		/>
	);
}
