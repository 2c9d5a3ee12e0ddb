// How an effect of a camera is drawn. To add one, write a class like `DefaultPipelinePass` and its line in `effectKinds.ts`;
// its values stand in the class of the same name in postProcesses.

import type { CameraEffect } from "../../postProcesses/index.ts";
import type { ViewSnapshot } from "../frame/viewSnapshot.ts";
import type { EffectComposer } from "./effectComposer.ts";

/** Made once for each scene, whatever cameras have the effect. What lasts from frame to frame belongs to the composer. */
export interface EffectPass<E extends CameraEffect = CameraEffect> {
	/** It reads more of the scene than colour and depth; see gbuffer/gbuffer.ts. */
	readonly readsGBuffer?: boolean;
	/** As the first effect it can do without linear colours: it takes the scene's own ones where `composer.isDrawn`. */
	acceptsSrgb?(effect: E): boolean;
	/** Samples for each pixel (MSAA) with which it wants the scene to be drawn, unless others read the G-buffer. */
	countSamples?(effect: E): number;
	/**
	 * Comes before the scene is drawn. Changes of the drawn camera's projection hold for the scene only, not for the
	 * effects and what lies over them.
	 */
	prepare?(effect: E, composer: EffectComposer): void;
	/** It shows what has moved since the previous frame, so that one more comes after the last movement. */
	readonly usesVelocity?: boolean;
	/** Adds what decides about the image beside the effect's own values, such as the content of a texture. */
	describe?(effect: E, snapshot: ViewSnapshot): void;
	/** So many frames are drawn after a change, until all is accumulated. `composer.still` counts them. */
	countAccumulated?(effect: E): number;
	/** Each frame looks different, though nothing else changes. */
	isMoving?(effect: E, composer: EffectComposer): boolean;
	/** Gives the frame a new colour, mostly with `composer.apply`. While `composer.mayShow` it may end with `composer.show` instead. */
	draw(effect: E, composer: EffectComposer): void;
	dispose(): void;
}
