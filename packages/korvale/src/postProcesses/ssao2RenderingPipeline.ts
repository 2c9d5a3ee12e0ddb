import type { Camera } from "../cameras/index.ts";
import type { Scene } from "../scene/index.ts";
import { CameraEffect } from "./cameraEffect.ts";

/** Ambient occlusion: darkens corners and the lines where things stand on each other, since little light gets there. */
export class SSAO2RenderingPipeline extends CameraEffect {
	/** How far round a point things occlude it, in scene units. */
	radius = 50;
	totalStrength = 1;
	/** Samples around each point. */
	samples = 8;
	/** What is farther from the camera stays as it is. */
	maxZ = 10_000;
	/** From 0 to 1: how far things must rise over a surface before they count. Hides the corners of round meshes. */
	minZAspect = 0.2;
	/** How far in front of a point something must be to count, as a part of the radius. */
	epsilon = 0.02;
	/** Only kept for its records: there is no multisampling. */
	textureSamples = 1;
	/** Shows the noise of the samples, without the blur. */
	bypassBlur = false;
	/** Blurs with `bilateralSamples`, along surfaces only; else with few, and over small steps too. */
	expensiveBlur = true;
	/** Neighbours on each line of the blur. */
	bilateralSamples = 16;
	/** From 0 to 1: how much of the blur crosses the outlines of things. */
	bilateralSoften = 0;
	/** Steps in depth that don't count as an outline, in scene units. */
	bilateralTolerance = 0;

	/** `ratio`: width and height of the occlusion texture as a part of the view's. */
	constructor(
		name: string,
		readonly ratio: number,
		scene: Scene,
		cameras: readonly Camera[],
	) {
		super(name, scene, cameras);
	}

	override getClassName(): string {
		return "SSAO2RenderingPipeline";
	}
}
