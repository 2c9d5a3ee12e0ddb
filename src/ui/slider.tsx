import { type ComponentProps, useEffect, useRef, useState } from "react";
import { cn } from "./class-names.ts";

export interface SliderProps extends Omit<ComponentProps<"input">, "value" | "defaultValue" | "min" | "max" | "step" | "ref"> {
	/** A slider for a single number. The UI library's own sliders use arrays. */
	value?: number[];
	defaultValue?: number[];
	min?: number;
	max?: number;
	step?: number;
	/** Called while the value changes. */
	onValueChange?: (value: number[]) => void;
	/** Called at the end of a change. */
	onValueCommit?: (value: number[]) => void;
}

/** The browser's own slider in the editor's style. */
export function Slider({
	value,
	defaultValue,
	min = 0,
	max = 100,
	step = 1,
	onValueChange,
	onValueCommit,
	className,
	...props
}: SliderProps) {
	const input = useRef<HTMLInputElement>(null);
	const [own, setOwn] = useState(defaultValue?.[0] ?? min);
	const shown = value?.[0] ?? own;
	const commit = useRef(onValueCommit);
	commit.current = onValueCommit;

	useEffect(() => {
		// React's event of this name fires for every movement, the browser's only at the end.
		const element = input.current!;
		const listening = new AbortController();
		const { signal } = listening;
		// While a key is held, the browser's event fires for every step, too.
		let isKeyHeld = false;
		let isWaiting = false;
		const release = () => {
			isKeyHeld = false;
			if (isWaiting) {
				isWaiting = false;
				commit.current?.([element.valueAsNumber]);
			}
		};
		element.addEventListener("keydown", () => void (isKeyHeld = true), { signal });
		element.addEventListener("keyup", release, { signal });
		element.addEventListener("blur", release, { signal });
		element.addEventListener(
			"change",
			() => {
				isWaiting = true;
				if (!isKeyHeld) {
					release();
				}
			},
			{ signal },
		);
		return () => listening.abort();
	}, []);

	const filled = max > min ? Math.min(100, Math.max(0, ((shown - min) / (max - min)) * 100)) : 0;
	return (
		<input
			{...props}
			ref={input}
			type="range"
			min={min}
			max={max}
			step={step}
			value={shown}
			onChange={({ target }) => {
				setOwn(target.valueAsNumber);
				onValueChange?.([target.valueAsNumber]);
			}}
			className={cn("slider", className)}
			style={{ "--filled": `${filled}%` } as React.CSSProperties} // the type lacks custom properties
		/>
	);
}
