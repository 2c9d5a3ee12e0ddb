import { type ReactNode, useEffect, useRef, useState } from "react";
import { Button } from "../../ui/button.tsx";
import { FieldRow, nameOf } from "./field-row.tsx";

export interface EditorInspectorKeyFieldProps {
	label?: ReactNode;
	/** Character code of the key, as decimal text; empty for none. */
	value: string;
	/** For owners that have no use for the Escape key: it keeps the present key. */
	isCancelledByEscape?: boolean;
	onChange: (code: number) => void;
}

/** Keys without a character, under the names that cameras and scripts use. */
const keyNames: Record<number, string> = {
	8: "Backspace",
	9: "Tab",
	13: "Enter",
	16: "Shift",
	17: "Ctrl",
	18: "Alt",
	20: "Caps Lock",
	27: "Escape",
	32: "Space",
	33: "Page Up",
	34: "Page Down",
	35: "End",
	36: "Home",
	37: "Arrow Left",
	38: "Arrow Up",
	39: "Arrow Right",
	40: "Arrow Down",
	// Their codes are those of small letters, which no key has: "p" would stand for F1.
	...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [112 + index, `F${index + 1}`])),
};

/** Captures the next key. The owner keeps its code; there is no undo. */
export function EditorInspectorKeyField({ label, value, isCancelledByEscape = false, onChange }: EditorInspectorKeyFieldProps) {
	const [state, setState] = useState({ value, shown: value });
	const [isCapturing, setCapturing] = useState(false);
	const button = useRef<HTMLButtonElement>(null);
	if (state.value !== value) {
		setState({ value, shown: value });
	}

	useEffect(() => {
		if (!isCapturing) {
			return;
		}
		const listening = new AbortController();
		// Before anything else handles the key: it is only being recorded.
		const options = { capture: true, signal: listening.signal };
		window.addEventListener(
			"keydown",
			(event) => {
				event.preventDefault();
				event.stopImmediatePropagation();
				if (isCancelledByEscape && event.key === "Escape") {
					setCapturing(false);
					return;
				}
				const code = event.key.length === 1 ? event.key.toUpperCase().charCodeAt(0) : event.keyCode;
				setState({ value, shown: String(code) });
				setCapturing(false);
				onChange(code);
			},
			options,
		);
		window.addEventListener("pointerdown", (event) => button.current?.contains(event.target as Node) || setCapturing(false), options);
		return () => listening.abort();
	}, [isCapturing, value, isCancelledByEscape, onChange]);

	const code = Number.parseInt(state.shown, 10);
	const caption = isCapturing ? "Press a key..." : Number.isNaN(code) ? "" : (keyNames[code] ?? String.fromCharCode(code));
	return (
		<FieldRow label={label}>
			<Button
				ref={button}
				variant="ghost"
				size="sm"
				aria-label={`${nameOf(label, "Key")}: ${caption}`}
				className="field w-full border-none text-foreground"
				onClick={() => setCapturing(true)}
			>
				<span key={caption} className="animate-in fade-in duration-200">
					{caption}
				</span>
			</Button>
		</FieldRow>
	);
}
