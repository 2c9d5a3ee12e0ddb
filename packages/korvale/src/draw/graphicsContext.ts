// The WebGL context of a canvas. Browsers only keep a few contexts and drop the oldest. Therefore an engine releases its context
// when it is disposed, and the next engine on the same canvas restores it.

import { TellProblem } from "../misc/problems.ts";

type AnyCanvas = HTMLCanvasElement | OffscreenCanvas;

const waitTimeout = 30_000;

/** A canvas keeps its context for ever. This object can release it, but is no longer available once the context is lost. */
const switches = new WeakMap<WebGL2RenderingContext, WEBGL_lose_context>();
/**
 * Contexts that were released on purpose, with the moment when the browser has reported the loss and can restore them. Others are
 * restored by the browser when the GPU has recovered.
 */
const givenUp = new WeakMap<WebGL2RenderingContext, Promise<void>>();

/**
 * The last user of each canvas. An engine may be disposed while its context is still opening, when the next engine has already
 * taken over.
 */
const newest = new WeakMap<AnyCanvas, object>();

export interface ContextOptions {
	antialias: boolean;
	powerPreference: WebGLPowerPreference;
	failIfMajorPerformanceCaveat: boolean;
}

/** `user` is the engine that draws with the context until it releases it. */
export async function openContext(canvas: AnyCanvas, user: object, options: ContextOptions): Promise<WebGL2RenderingContext> {
	newest.set(canvas, user);
	const context = (canvas as HTMLCanvasElement).getContext("webgl2", { alpha: true, depth: true, ...options }); // both kinds have it
	if (!context) {
		throw new Error("WebGL 2 isn't available: the browser has it switched off, or the canvas already has another context.");
	}
	if (context.isContextLost()) {
		await callBack(canvas, context);
	}
	const loseContext = context.getExtension("WEBGL_lose_context");
	if (loseContext) {
		switches.set(context, loseContext);
	}
	return context;
}

async function callBack(canvas: AnyCanvas, context: WebGL2RenderingContext): Promise<void> {
	const restored = new Promise((resolve) => canvas.addEventListener("webglcontextrestored", resolve, { once: true }));
	const told = givenUp.get(context);
	givenUp.delete(context);
	if (!told) {
		// A GPU may need long, and the editor is of no use without it.
		const late = setTimeout(() => TellProblem("warn", "The GPU was reset and isn't back yet. The last picture stays."), waitTimeout);
		await restored;
		clearTimeout(late);
		return;
	}
	void told.then(() => switches.get(context)?.restoreContext());
	await Promise.race([restored, new Promise((resolve) => setTimeout(resolve, waitTimeout))]);
	if (context.isContextLost()) {
		throw new Error("The browser doesn't restore the canvas's WebGL context.");
	}
}

/** Frees everything that the GPU holds for the canvas, unless somebody else uses it by now. `openContext` makes it usable again. */
export function closeContext(canvas: AnyCanvas, user: object, context: WebGL2RenderingContext): void {
	if (newest.get(canvas) !== user) {
		return;
	}
	const told = new Promise<void>((resolve) => {
		const keep = (event: Event) => {
			// Without this the loss would be for good.
			event.preventDefault();
			setTimeout(resolve);
		};
		canvas.addEventListener("webglcontextlost", keep, { once: true });
	});
	givenUp.set(context, told);
	switches.get(context)?.loseContext();
}
