import { useEffect, useReducer, useRef, useState } from "react";
import { RgbaColorPicker, RgbColorPicker } from "react-colorful";
import { cn } from "./class-names.ts";
import { formatHex, parseHex, type Rgba } from "./hex-color.ts";
import { Input } from "./input.tsx";

export interface ColorPickerProps {
	/** "#" and two digits for each channel, alpha last. Only read when the picker opens. */
	color: string;
	/** Shows an alpha channel. */
	alpha?: boolean;
	/** Called while the user drags. Channels are between 0 and 1. */
	onChange?: (color: Rgba) => void;
	/** Called at the end of a change, even if it ends because the picker closes. */
	onFinish?: (color: Rgba) => void;
	/** Escape takes back what the user is dragging. */
	onCancel?: () => void;
	className?: string;
}

const opaque = { r: 0, g: 0, b: 0, a: 1 };

export function ColorPicker({ color: initial, alpha = false, className, ...callbacks }: ColorPickerProps) {
	const [color, setColor] = useState<Rgba>(() => parseHex(initial) ?? opaque);
	const [text, setText] = useState<string>();
	const [cancelled, countCancelled] = useReducer((count: number) => count + 1, 0);
	const latest = useRef({ color, before: color, isPicking: false, ...callbacks });
	Object.assign(latest.current, callbacks);

	const pick = (next: Rgba) => {
		if (!latest.current.isPicking) {
			latest.current.before = latest.current.color;
		}
		latest.current.color = next;
		latest.current.isPicking = true;
		setColor(next);
		latest.current.onChange?.(next);
	};

	useEffect(() => {
		const pickOf = latest.current;
		const finish = () => {
			if (pickOf.isPicking) {
				pickOf.isPicking = false;
				pickOf.onFinish?.(pickOf.color);
			}
		};
		const cancel = (event: KeyboardEvent) => {
			if (event.key === "Escape" && pickOf.isPicking) {
				event.preventDefault();
				event.stopPropagation();
				pickOf.isPicking = false;
				pickOf.color = pickOf.before;
				setColor(pickOf.before);
				countCancelled();
				pickOf.onCancel?.();
			}
		};
		// A drag may end anywhere in the window.
		window.addEventListener("pointerup", finish);
		window.addEventListener("keyup", finish);
		window.addEventListener("keydown", cancel, true);
		return () => {
			window.removeEventListener("pointerup", finish);
			window.removeEventListener("keyup", finish);
			window.removeEventListener("keydown", cancel, true);
			finish();
		};
	}, []);

	const Surface = alpha ? RgbaColorPicker : RgbColorPicker;
	// Larger knobs would be cut off at the edges of the popover.
	return (
		<div className={cn("flex w-52 flex-col gap-2 [&_[role=slider]>div]:size-5!", className)}>
			<Surface
				key={cancelled} // a new one knows nothing of the drag
				style={{ width: "100%", height: 168 }}
				color={{ r: color.r * 255, g: color.g * 255, b: color.b * 255, a: color.a }}
				onChange={({ r, g, b, ...rest }: Rgba | Omit<Rgba, "a">) =>
					pick({ r: r / 255, g: g / 255, b: b / 255, a: "a" in rest ? rest.a : color.a })
				}
			/>
			<Input
				aria-label="Hexadecimal colour"
				spellCheck={false}
				className="h-6 font-mono text-sm uppercase"
				value={text ?? formatHex(color, alpha)}
				onChange={({ target }) => {
					setText(target.value);
					const typed = parseHex(target.value);
					if (typed) {
						pick({ ...typed, a: alpha ? typed.a : color.a });
					}
				}}
				onBlur={() => setText(undefined)}
			/>
		</div>
	);
}
