/*
 * Draws the background of the curve view: horizontal rows, two axes and labelled frames. The
 * visible edges are first converted from pixels into curve units. The marks are spread between
 * them, and each size is divided by the zoom to stay constant on screen.
 */
import type { CurvesView } from "./curves.tsx";
import { margin } from "./geometry.ts";

/**
 * Leaves out the end itself: 0 to 120 by 50 gives 0, 50, 100. An end before the start gives an
 * empty list.
 */
const range = (from: number, to: number, step: number) =>
	Array.from({ length: Math.max(0, Math.ceil((to - from) / step)) }, (_, index) => from + index * step);

/** Both axes with their marks. They reach as far as one can see, and take no pointer. */
export function CinematicEditorCurvesTicks({ width, height, view: { zoom, x, y } }: { width: number; height: number; view: CurvesView }) {
	// About 50 pixels apart and whole, so labels are whole frames: zoom 4 gives 12, zoom 100 would
	// give 0 and is raised to 1.
	const step = Math.max(1, Math.trunc(50 / zoom));
	const middle = Math.trunc(height / 2);
	const [left, right, top, bottom] = [-(margin + x) / zoom, (width - x) / zoom, -y / zoom, (height - y) / zoom];
	const pixels = (count: number) => count / zoom;
	// Counted from the middle, so a row falls on it however far the view is moved: middle 120, top
	// 0 and step 50 start at -30.
	const firstRow = middle - Math.ceil((middle - top) / step) * step;
	return (
		<g className="pointer-events-none" stroke="var(--border)" strokeWidth={pixels(1)}>
			{range(firstRow, bottom, step).map((row) => (
				<line key={row} x1={left} x2={right} y1={row} y2={row} opacity={0.5} />
			))}
			<line x1={left} x2={right} y1={height / 2} y2={height / 2} strokeWidth={pixels(2)} />
			<line x1={0} x2={0} y1={top} y2={bottom} strokeWidth={pixels(2)} />
			{range(Math.floor(left / step) * step, right + step, step).map((frame) => (
				<g key={frame}>
					<line x1={frame} x2={frame} y1={middle - pixels(5)} y2={middle + pixels(5)} strokeWidth={pixels(2)} />
					<text x={frame} y={middle + pixels(20)} textAnchor="middle" fontSize={pixels(12)} stroke="none" fill="var(--muted-foreground)">
						{frame}
					</text>
				</g>
			))}
		</g>
	);
}
