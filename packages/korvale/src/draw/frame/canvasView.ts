import type { Camera } from "../../cameras/index.ts";
import { DirtyRect } from "./dirtyRect.ts";
import type { SceneRenderer } from "./sceneRenderer.ts";
import { ViewSnapshot } from "./viewSnapshot.ts";

/** One scene as one camera sees it, drawn over those before it. */
interface Layer {
	sceneRenderer: SceneRenderer;
	camera: Camera;
	/** What it looked like when it was last looked at. */
	snapshot: ViewSnapshot;
}

/** How a layer comes onto the canvas. */
export interface LayerRenderer {
	/** The main thread would block until each frame is finished. */
	readonly isSlow: boolean;
	/** There was input a moment ago, so that changes are likely. */
	readonly isAwake: boolean;
	/** Counts the user's input. */
	readonly inputCount: number;
	/** The last frame lacks nothing whose shaders or textures are still to come. */
	readonly hasAll: boolean;
	/** It still has the complete frame that this view drew last, so that a part of it can be redrawn. */
	readonly keepsLastFrame: boolean;
	/** Brings the scene up to date; tells whether it looks different from the snapshot. */
	update(sceneRenderer: SceneRenderer, camera: Camera, snapshot: ViewSnapshot): boolean;
	draw(sceneRenderer: SceneRenderer, dirtyRect?: DirtyRect): void;
}

/** After so many frames without a change, scenes aren't compared in every frame: a busy page has few in the time for which it is awake. */
const framesUntilDoze = 60;
/** Comparing then takes this part of the time: a small scene is compared often, a large one less so. */
const comparisonShare = 0.01;
/** But at least once in so many milliseconds: what a script changes must show at once to the eye. */
const maxDoze = 130;

/**
 * What one canvas shows: mostly a scene with its gizmos and other helpers over it. While all of them look as before, frames
 * are idle and none is drawn; a change of one redraws all, since they share one canvas.
 */
export class CanvasView {
	private readonly layerRenderer: LayerRenderer;
	private readonly layers: Layer[] = [];
	/** Layers of the present frame so far. */
	private count = 0;
	private isDrawing = false;
	/** The image on the canvas is lost, or was never finished. */
	private isInvalid = true;
	/** The image was lost during this frame, because code has rendered at another size. */
	private isInterrupted = false;
	/** Frames in a row in which nothing had to be drawn. */
	private idleFrames = 0;
	/** In this frame scenes aren't compared. */
	isDozing = false;
	/** It is left to what the page itself shows. */
	isYielding = false;
	private seenInputs = 0;
	/** When the present frame began, and the last one that was compared. */
	private start = 0;
	private lastComparison = 0;
	/** Milliseconds that a comparison took in which nothing had changed. */
	private comparisonTime = 0;
	/** Drawing is put off to the next frame. */
	isDeferred = false;
	/** Something looks different, so that this frame is drawn. */
	private needsRedraw = false;
	/** Another frame is still pending: this one isn't drawn, whatever happens. */
	private isWaiting = false;

	constructor(layerRenderer: LayerRenderer) {
		this.layerRenderer = layerRenderer;
	}

	begin(isWaiting = false): void {
		this.isWaiting = isWaiting;
		this.count = 0;
		this.isDrawing = this.isInterrupted = false;
		if (!isWaiting) {
			this.needsRedraw ||= this.isDeferred;
			this.isDeferred = false;
		}
		this.start = performance.now();
		const { isSlow, isAwake, inputCount } = this.layerRenderer;
		// The page first shows its own answer to a click or key. Never twice in a row: input may come with every frame.
		this.isYielding = isSlow && this.idleFrames > 0 && inputCount !== this.seenInputs && !this.isYielding;
		this.seenInputs = inputCount;
		const pause = Math.min(this.comparisonTime / comparisonShare, maxDoze);
		const isQuiet = this.idleFrames > framesUntilDoze && this.start - this.lastComparison < pause && !isAwake;
		this.isDozing = isWaiting || this.isYielding || isQuiet;
	}

	/** All that this canvas shows must be drawn again, and at once. */
	invalidate(): void {
		this.isInvalid = true;
		this.isWaiting = false;
	}

	/** Frames have another size from now on. */
	interrupt(): void {
		if (this.count > 0) {
			this.invalidate();
			this.isInterrupted = true;
		}
	}

	add(sceneRenderer: SceneRenderer, camera: Camera): void {
		const index = this.count++;
		let layer = this.layers[index];
		if (layer?.sceneRenderer !== sceneRenderer || layer.camera !== camera) {
			layer = { sceneRenderer, camera, snapshot: new ViewSnapshot() };
			this.layers[index] = layer;
		}
		if (this.isDozing && !this.isDrawing) {
			return;
		}
		const { layerRenderer } = this;
		const isDifferent = layerRenderer.update(sceneRenderer, camera, layer.snapshot);
		if (this.isDrawing) {
			this.draw(layer);
		} else if (this.isInvalid) {
			this.drawAll();
		} else if (isDifferent || this.needsRedraw) {
			this.needsRedraw = true;
			// Else the layers to come may have changed elsewhere.
			if (layer.snapshot.dirtyRect.isWhole || !layerRenderer.keepsLastFrame) {
				this.drawAll();
			}
		}
	}

	private draw({ sceneRenderer, snapshot }: Layer, dirtyRect?: DirtyRect): void {
		this.layerRenderer.draw(sceneRenderer, dirtyRect);
		snapshot.dirtyRect.clear();
	}

	/** Draws at once what would have stayed as it was. */
	drawAll(): void {
		if (!this.isDrawing) {
			this.redraw();
		}
	}

	private redraw(): void {
		this.isDrawing = true;
		for (const layer of this.layers.slice(0, this.count)) {
			const { sceneRenderer, camera, snapshot } = layer;
			// The same scene may have been brought up to date for another camera since, or for another size.
			if (sceneRenderer.view?.camera !== camera || this.isInterrupted || this.isDozing) {
				this.layerRenderer.update(sceneRenderer, camera, snapshot);
			}
			this.draw(layer);
		}
	}

	/** Redraws only where something has changed, if that is a small part of the frame. */
	private drawDirtyRect(): void {
		const dirtyRect = new DirtyRect();
		for (const { snapshot } of this.layers) {
			dirtyRect.include(snapshot.dirtyRect);
		}
		const reaches = this.layers.map(({ sceneRenderer, camera }) => (sceneRenderer.view?.camera === camera ? sceneRenderer.reach : null));
		if (dirtyRect.isWhole || reaches.includes(null) || !this.layerRenderer.keepsLastFrame) {
			this.drawAll();
			return;
		}
		this.isDrawing = true;
		const { width, height } = this.layers[0]!.sceneRenderer.view!; // seen above
		dirtyRect.widen(Math.max(...(reaches as number[])), width, height); // see above
		for (const layer of this.layers) {
			this.draw(layer, dirtyRect);
		}
	}

	/** Tells whether there is a new frame. */
	end(): boolean {
		// If nothing was rendered in this frame, the canvas keeps its image.
		if (this.count === 0) {
			return false;
		}
		const isIncomplete = this.layers.length > this.count;
		this.layers.length = this.count;
		if (this.isWaiting && !this.isDrawing) {
			this.isInvalid ||= isIncomplete;
			this.isDeferred ||= isIncomplete;
			this.idleFrames = 0;
			return false;
		}
		if (this.isInterrupted) {
			this.redraw();
		} else if (isIncomplete || this.isInvalid) {
			this.drawAll();
		} else if (this.needsRedraw) {
			this.drawDirtyRect();
		}
		if (this.isDrawing) {
			this.isInvalid = this.isDeferred = this.needsRedraw = false;
		} else if (!this.isDozing) {
			this.lastComparison = this.start;
			this.comparisonTime = performance.now() - this.start;
		}
		this.idleFrames = this.isDrawing || this.isDeferred ? 0 : this.idleFrames + 1;
		return this.isDrawing;
	}
}
