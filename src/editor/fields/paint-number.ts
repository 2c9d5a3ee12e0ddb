import type { DrawCallback } from "./drag-layer.ts";

/** Cut off like in the input, with an ellipsis: otherwise it would look like a complete number. */
function cutText(context: CanvasRenderingContext2D, text: string, width: number): string {
	let shown = text;
	for (let end = text.length - 1; end > 0 && context.measureText(shown).width > width; end--) {
		shown = `${text.slice(0, end)}…`;
	}
	return shown;
}

/**
 * Paints the input of a number as it will look with this text. `filled` percent of it get the colour that shows the value between
 * its bounds.
 */
export function numberPainter(input: HTMLInputElement, isMarked: boolean): (text: string, filled?: number) => DrawCallback {
	const style = getComputedStyle(input);
	const { color, backgroundColor } = style;
	const selection = style.getPropertyValue("--selection");
	const margin = Number.parseFloat(style.paddingLeft);
	// The mark at the edge is the input's own.
	const start = isMarked ? 2 : 0;
	let baseline: number | undefined;
	return (text, filled = 0) =>
		(context, width, height) => {
			if (baseline === undefined) {
				const { fontBoundingBoxAscent, fontBoundingBoxDescent } = context.measureText(text);
				baseline = Math.ceil((height + fontBoundingBoxAscent - fontBoundingBoxDescent) / 2);
			}
			const end = Math.max(start, (width * filled) / 100);
			context.fillStyle = selection;
			context.fillRect(start, 0, end - start, height);
			context.fillStyle = backgroundColor;
			context.fillRect(end, 0, width - end, height);
			context.fillStyle = color;
			context.fillText(cutText(context, text, width - 2 * margin), margin, baseline);
		};
}
