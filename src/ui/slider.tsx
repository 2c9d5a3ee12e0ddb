import { type ComponentProps, useEffect, useRef, useState } from "react";
import { cn } from "./class-names.ts";

export interface SliderProps extends Omit<ComponentProps<"input">, "value" | "defaultValue" | "min" | "max" | "step" | "ref"> {
	/** One number, in a list as the toolkit's sliders take it. */
	value?: number[];
	defaultValue?: number[];
	min?: number;
	max?: number;
	step?: number;
	/** Every moving value. */
	onValueChange?: (value: number[]) => void;
	/** The released one. */
	onValueCommit?: (value: number[]) => void;
}

/** The browser's own slider in the looks of the editor. */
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
		// The framework's event of this name tells of every move; the browser's only of the release.
		const element = input.current!;
		const listening = new AbortController();
		const { signal } = listening;
		// For a key that is held it tells of every step, too.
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
			style={{ "--filled": `${filled}%` } as React.CSSProperties} // own variables are missing in its type
		/>
	);
}
