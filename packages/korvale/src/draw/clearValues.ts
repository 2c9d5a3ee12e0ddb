/**
 * three.js skips state that the context already has, but not the clear values: setting them costs two calls for each frame.
 * To be called anew when the context was lost.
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
