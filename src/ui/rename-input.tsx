import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from "react";
import { isDarwin } from "../tools/os.ts";

interface RenameInputProps {
	name: string;
	/** Of several things in rename mode, the first has the keys. */
	isActive: boolean;
	/** Called once: with the text to keep it, with null to drop it. `goOn`: the next one's turn has come. */
	onEnd(text: string | null, goOn: boolean): void;
}

/** Enter, Tab and the loss of the focus keep what was typed, Escape drops it. */
export function RenameInput({ name, isActive, onEnd }: RenameInputProps) {
	const input = useRef<HTMLInputElement>(null);
	const typed = useRef(name);
	// The input loses the focus once more when it vanishes.
	const hasEnded = useRef(false);
	// Before anybody sees it: whoever sees it may type.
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
	// Scrolled out of view, it is no longer drawn: what was typed is kept.
	const leave = useRef(() => {});
	leave.current = () => typed.current !== name && end(typed.current, false);
	useEffect(() => () => void leave.current(), []);
	const press = (event: KeyboardEvent<HTMLInputElement>) => {
		const keeps = event.key === "Enter" || event.key === "Tab";
		const drops = event.key === "Escape" || (event.key === "F2" && !isDarwin());
		if (event.nativeEvent.isComposing || !(keeps || drops)) {
			return;
		}
		// It would begin the next renaming.
		event.stopPropagation();
		event.preventDefault();
		// The key that began this one may still be held down.
		if (!event.repeat) {
			end(keeps ? event.currentTarget.value : null, keeps);
			// The keys go on from here.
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
			onBlur={(event) => end(event.currentTarget.value, false)}
			onClick={keep}
			onDoubleClick={keep}
			onCopy={keep}
			onCut={keep}
			onPaste={keep}
		/>
	);
}
