import type { Engine, EngineView } from "korvale";

export type FixedDimensions = "fit" | "720p" | "1080p" | "4k";

const sizes: Record<Exclude<FixedDimensions, "fit">, [width: number, height: number]> = {
	"720p": [1280, 720],
	"1080p": [1920, 1080],
	"4k": [3840, 2160],
};

/** Gives a view a fixed size, whatever space it has on the page; "fit" makes it follow the page again. */
export function applyFixedDimensions(engine: Engine, view: EngineView, dimensions: FixedDimensions): void {
	if (dimensions === "fit") {
		delete view.customResize;
		return;
	}
	const [width, height] = sizes[dimensions];
	view.customResize = (canvas) => {
		// Each size that a canvas is given makes it empty.
		if (canvas.width !== width || canvas.height !== height) {
			Object.assign(canvas, { width, height });
		}
		engine.setSize(width, height);
	};
	engine.setSize(width, height);
}

/** Converts a point of the view to its canvas. A view with a fixed size is letterboxed. */
export function toCanvasPoint(engine: Engine, canvas: HTMLCanvasElement): (point: { x: number; y: number }) => { x: number; y: number } {
	const width = engine.getRenderWidth() * engine.hardwareScalingLevel;
	const height = engine.getRenderHeight() * engine.hardwareScalingLevel;
	const { clientWidth, clientHeight } = canvas;
	const scale = Math.min(clientWidth / width, clientHeight / height);
	return ({ x, y }) => ({ x: (clientWidth - width * scale) / 2 + x * scale, y: (clientHeight - height * scale) / 2 + y * scale });
}
