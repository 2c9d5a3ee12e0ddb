/*
 * Draws two loading indicators as SVG, a turning ring and a grid of pulsing dots. CSS animations
 * do the movement, so neither needs state or timers.
 */
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

export interface SpinnerProps {
	/** Pixels. Default: 24. */
	width?: number | string;
	height?: number | string;
	/** The moving part. */
	color?: string;
	/** The circle behind it. */
	secondaryColor?: string;
	/** In units of the icon, which is 40 wide. */
	strokeWidth?: number;
	wrapperClass?: string;
	ariaLabel?: string;
	visible?: boolean;
}

/** Shows that something is loading. */
export function SpinnerUIComponent({
	width = 24,
	height = width,
	color = "var(--spinner)",
	secondaryColor = "var(--spinner-track)",
	strokeWidth = 4,
	wrapperClass,
	ariaLabel = "Loading",
	visible = true,
}: SpinnerProps) {
	if (!visible) {
		return null;
	}
	// Half the stroke and one more unit are left free, so that the ring isn't cut off at the view
	// box: a stroke of 4 gives a radius of 17 and an outer edge at 19 of 20.
	const circle = { cx: 20, cy: 20, r: 20 - strokeWidth / 2 - 1, fill: "none", strokeWidth };
	// With `pathLength` 100, the dashes are percentages of the circle: a quarter is drawn at any
	// radius.
	return (
		<span role="status" aria-label={ariaLabel} className={cn("inline-flex", wrapperClass)}>
			<svg viewBox="0 0 40 40" width={width} height={height} className="animate-spin" aria-hidden>
				<circle {...circle} stroke={secondaryColor} />
				<circle {...circle} stroke={color} strokeLinecap="round" pathLength={100} strokeDasharray="25 75" />
			</svg>
		</span>
	);
}

/**
 * Row by row: index 5 is in column 2 and row 1, at x 20 and y 12.
 */
const dots = Array.from({ length: 9 }, (_, index) => ({ x: 4 + (index % 3) * 8, y: 4 + Math.floor(index / 3) * 8 }));

/** Nine dots that fade in turn, 24 × 24. */
export function GridSpinner({ className, ...props }: ComponentProps<"svg">) {
	// The delay grows with column plus row, so the pulse runs diagonally, from 0 ms at the top
	// left to 600 ms at the bottom right.
	return (
		<svg
			role="status"
			aria-label="Busy"
			viewBox="0 0 24 24"
			width={24}
			height={24}
			{...props}
			className={cn("text-muted-foreground", className)}
		>
			{dots.map(({ x, y }, index) => (
				<circle
					key={`${x} ${y}`}
					cx={x}
					cy={y}
					r={2.5}
					fill="currentColor"
					className="animate-pulse"
					style={{ animationDelay: `${((index % 3) + Math.floor(index / 3)) * 150}ms`, animationDuration: "1s" }}
				/>
			))}
		</svg>
	);
}
