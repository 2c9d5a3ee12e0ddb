import type { CSSProperties, PointerEventHandler, ReactNode } from "react";
import { cn } from "../../ui/class-names.ts";
import { getTickStep } from "./frames.ts";

// How all timelines look, besides their ruler.

interface HeaderProps {
	/** Pixels of the tracks' names. */
	namesWidth: number;
	/** What the tracks belong to. */
	owner?: string | undefined;
	title: string;
	/** Beside the title. */
	children?: ReactNode;
}

/** Above the tracks and their keys. */
export function TimelineHeader({ namesWidth, owner, title, children }: HeaderProps) {
	return (
		<div className="flex h-7 shrink-0 items-center border-b font-medium">
			<div className="flex h-full shrink-0 items-center justify-between gap-4 border-r px-2" style={{ width: namesWidth }}>
				Tracks
				<span className="truncate font-normal text-muted-foreground">{owner}</span>
			</div>
			<div className="flex items-center gap-1 px-2">
				{title}
				{children}
			</div>
		</div>
	);
}

/** Goes on below the numbers of the ruler. Stands behind the keys, with frame 0 at its left edge. */
export function TimelineGrid({ scale, style }: { scale: number; style: CSSProperties }) {
	return (
		<div
			aria-hidden
			className="pointer-events-none absolute right-0 bottom-0 opacity-60"
			style={{
				backgroundImage: "linear-gradient(to right, var(--border) 1px, transparent 1px)",
				backgroundSize: `${getTickStep(scale) * scale}px 100%`,
				...style,
			}}
		/>
	);
}

/** The head of the time cursor: it points at the line from the lower edge of the ruler. */
export function TimeHead({ className, onPointerDown }: { className?: string; onPointerDown?: PointerEventHandler }) {
	return (
		// The tip of a triangle is hard to grab, so the area around it takes the pointer, too.
		<div className={cn("absolute size-3.5 -translate-x-1/2 touch-none", className)} onPointerDown={onPointerDown}>
			<div className="size-full bg-primary [clip-path:polygon(0_0,100%_0,50%_100%)]" />
		</div>
	);
}
