import { CameraEffect } from "./cameraEffect.ts";

/** Screen-space reflections: polished surfaces mirror what else is in the view. */
export class SSRRenderingPipeline extends CameraEffect {
	/** Only kept for its records: there is no multisampling. */
	samples = 1;
	/** Pixels of one step along a ray. */
	step = 2;
	/** How far behind the front of a thing a ray still hits it, in scene units. */
	thickness = 50;
	strength = 1;
	/** The greater, the less is mirrored by what isn't a perfect mirror. */
	reflectionSpecularFalloffExponent = 1;
	/** The most steps along a ray. */
	maxSteps = 300;
	/** Length of a ray, in scene units. */
	maxDistance = 5000;
	/** From 0 to 1: how much rough surfaces blur what is far from them. */
	roughnessFactor = 0.2;
	/** Surfaces that mirror no more than this, show nothing. */
	reflectivityThreshold = 0.04;
	/** How much rough surfaces blur everything, as a part of the view's height. */
	blurDispersionStrength = 0.03;
	/** Rays that come towards the camera end at its near plane; else they show nothing. */
	clipToFrustum = true;
	/** Refines a hit between two steps (binary search). */
	enableSmoothReflections = false;
	/** Things are as thick as the depth of their back faces says, instead of `thickness`. */
	enableAutomaticThicknessComputation = false;
	/** Fades reflections that look back at the camera: the back of things isn't in the view. */
	attenuateFacingCamera = false;
	attenuateScreenBorders = true;
	/** Fades towards the end of the ray. */
	attenuateIntersectionDistance = true;
	/** Fades what a ray hits from behind. */
	attenuateBackfaceReflection = false;
	/** From 1 to 5: how many times smaller than the view. */
	blurDownsample = 1;
	ssrDownsample = 1;
	backfaceDepthTextureDownsample = 1;
	/** Steps to leave out at the start, so that a surface doesn't mirror itself. */
	selfCollisionNumSkip = 1;

	override getClassName(): string {
		return "SSRRenderingPipeline";
	}
}
