import type { Paint } from "./drag-layer.ts";

/** Paints a number's input as it will look with a text, `filled` percent of it in the colour that shows how far it is. */
export function numberPainter(input: HTMLInputElement, isMarked: boolean): (text: string, filled?: number) => Paint {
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
			context.fillText(text, margin, baseline);
		};
}
