/**
 * three.js doesn't set state that the context already has, except for the clear values: these cost two calls in each frame. Call
 * this again after the context was lost.
 */
export function rememberClearValues(context: WebGL2RenderingContext): void {
	const { clearColor, clearDepth } = WebGL2RenderingContext.prototype;
	// Another engine may have used this canvas before, so nothing is known at first.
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
