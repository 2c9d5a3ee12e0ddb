import { getTickStep } from "./frames.ts";

interface RulerProps {
	/** Pixels per frame. */
	scale: number;
	/** The part that can be seen, in pixels of the timeline's content. */
	from: number;
	to: number;
}

/** The frame numbers above a timeline. Stands in its content; frame 0 is at the left edge. */
export function Ruler({ scale, from, to }: RulerProps) {
	const step = getTickStep(scale);
	const width = step * scale;
	// Single frames have nothing between them.
	const parts = step === 1 ? 1 : step % 5 === 0 ? 5 : 2;
	const first = Math.max(0, Math.floor(from / width));
	const ticks = Array.from({ length: Math.max(0, Math.ceil(to / width) - first) }, (_, index) => (first + index) * step);
	return (
		<div aria-hidden data-testid="ruler" className="pointer-events-none absolute inset-0 select-none overflow-hidden">
			{ticks.map((frame) => (
				<span
					key={frame}
					className="absolute inset-y-0 flex items-start border-l border-input/70 pt-0.5 pl-1 text-xs text-muted-foreground tabular-nums"
					style={{ left: frame * scale }}
				>
					{frame}
				</span>
			))}
			<span
				className="absolute bottom-0 h-1.5 bg-repeat-x opacity-70"
				style={{
					left: first * width,
					right: 0,
					backgroundImage: "linear-gradient(to right, var(--input) 1px, transparent 1px)",
					backgroundSize: `${width / parts}px 100%`,
				}}
			/>
		</div>
	);
}
