// How an effect of a camera is drawn. To add one, write a class like `DefaultPipelinePass` and its line in `effectKinds.ts`;
// its values stand in the class of the same name in postProcesses.

import type { CameraEffect } from "../../postProcesses/index.ts";
import type { ViewSnapshot } from "../frame/viewSnapshot.ts";
import type { EffectComposer } from "./effectComposer.ts";

/** Created once for each scene, whatever cameras have the effect. Data that is kept from frame to frame belongs to the composer. */
export interface EffectPass<E extends CameraEffect = CameraEffect> {
	/** It reads more of the scene than colour and depth: see gbuffer/gbuffer.ts. */
	readonly readsGBuffer?: boolean;
	/** As the first effect it can do without linear colours: it takes the scene's own ones where `composer.isDrawn`. */
	acceptsSrgb?(effect: E): boolean;
	/** The number of samples for each pixel (MSAA) with which the scene should be drawn, unless another effect needs the G-buffer. */
	countSamples?(effect: E): number;
	/**
	 * Runs before the scene is drawn. Changes of the camera's projection only affect the scene, not the effects or anything on
	 * top of them.
	 */
	prepare?(effect: E, composer: EffectComposer): void;
	/** It shows velocities, so one more frame must follow the last movement. */
	readonly usesVelocity?: boolean;
	/** Adds everything that affects the image apart from the effect's own values, such as the content of a texture. */
	describe?(effect: E, snapshot: ViewSnapshot): void;
	/** How many frames are drawn after a change until everything is accumulated. `composer.still` counts them. */
	countAccumulated?(effect: E): number;
	/** Each frame looks different, even if nothing changes. */
	isMoving?(effect: E, composer: EffectComposer): boolean;
	/**
	 * Gives the frame a new colour, usually with `composer.apply`. If `composer.mayShow` is set, it may end with `composer.show`
	 * instead.
	 */
	draw(effect: E, composer: EffectComposer): void;
	dispose(): void;
}
