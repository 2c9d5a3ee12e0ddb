// How an effect of a camera draws. To add one, write a class like `DefaultPipelineDrawing` and its line in
// `effectKinds.ts`; its values stand in the class of the same name in postProcesses.

import type { CameraEffect } from "../../postProcesses/index.ts";
import type { ViewSnapshot } from "../frame/viewSnapshot.ts";
import type { EffectComposer } from "./effectComposer.ts";

/** Made once for each scene, whatever cameras have the effect. What lasts from picture to picture belongs to the view. */
export interface EffectPass<E extends CameraEffect = CameraEffect> {
	/** It reads more of the scene than colour and depth; see facts/sceneFacts.ts. */
	readonly readsGBuffer?: boolean;
	/** As the first effect it can do without amounts of light: it takes the scene's own colours where `view.isDrawn`. */
	acceptsSrgb?(effect: E): boolean;
	/** Points in each pixel at which it wants the scene to be drawn, unless others read facts. */
	countPoints?(effect: E): number;
	/**
	 * Comes before the scene is drawn. Changes of the drawn camera's projection hold for the scene only, not for the
	 * effects and what lies over them.
	 */
	prepare?(effect: E, composer: EffectComposer): void;
	/** It shows what has moved since the last picture, so that one more comes after the last movement. */
	readonly usesVelocity?: boolean;
	/** Adds what decides about the picture beside the effect's own values, such as the content of a texture. */
	describe?(effect: E, snapshot: ViewSnapshot): void;
	/** So many pictures are drawn after a change, until all is gathered. `view.still` counts them. */
	countAccumulated?(effect: E): number;
	/** Each picture looks different, though nothing else changes. */
	isMoving?(effect: E, composer: EffectComposer): boolean;
	/** Gives the view a new colour, mostly with `view.paint`. While `view.mayShow` it may end with `view.show` instead. */
	draw(effect: E, composer: EffectComposer): void;
	dispose(): void;
}
