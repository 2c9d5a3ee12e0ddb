/**
 * The library leaves out what the graphics card has been told already, but not what an empty picture looks like: that costs
 * the page two calls for each. To be asked anew when the card has been reset.
 */
export function rememberClearValues(context: WebGL2RenderingContext): void {
	const { clearColor, clearDepth } = WebGL2RenderingContext.prototype;
	// Another engine may have drawn on this canvas before: nothing is known at first.
	let red = Number.NaN;
	let green = Number.NaN;
	let blue = Number.NaN;
	let alpha = Number.NaN;
	let depth = Number.NaN;
	context.clearColor = (r, g, b, a) => {
		if (r !== red || g !== green || b !== blue || a !== alpha) {
			[red, green, blue, alpha] = [r, g, b, a];
			clearColor.call(context, r, g, b, a);
		}
	};
	context.clearDepth = (value) => {
		if (value !== depth) {
			depth = value;
			clearDepth.call(context, value);
		}
	};
}
