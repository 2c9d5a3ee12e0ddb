import type { Camera } from "../cameras/index.ts";
import { Vector2 } from "../maths/vector2.ts";
import type { Scene } from "../scene/index.ts";
import type { BaseTexture } from "../textures/index.ts";
import { CameraEffect } from "./cameraEffect.ts";
import { ImageProcessing } from "./imageProcessing.ts";

export const DepthOfFieldEffectBlurLevel = { Low: 0, Medium: 1, High: 2 } as const;

class Sharpen {
	/** How much an edge gains. */
	edgeAmount = 0.3;
	/** How much of the image itself stays. */
	colorAmount = 1;
}

class Grain {
	/** Of 255 brightness steps. */
	intensity = 30;
	/** Another pattern in each frame. */
	animated = false;
}

class DepthOfField {
	/** Diameter of the lens in thousandths of a scene unit, as all lengths here. */
	lensSize = 50;
	fStop = 1.4;
	focusDistance = 2000;
	focalLength = 50;
}

class ChromaticAberration {
	/** In pixels of the view. */
	aberrationAmount = 10;
	/** 0: equally strong everywhere. The greater, the more the middle stays sharp. */
	radialIntensity = 1;
	/** 0, 0: away from the centre. */
	direction = new Vector2(0, 0);
	/** 0, 0 is the view's bottom left corner, 1, 1 its top right one. */
	centerPosition = new Vector2(0.5, 0.5);
}

class GlowLayer {
	intensity = 1;
	/** In pixels of a view 512 pixels high. */
	blurKernelSize = 32;
}

/** The usual finish: colours, bloom, depth of field, sharpening, grain. Its stages keep their values while they are switched off. */
export class DefaultRenderingPipeline extends CameraEffect {
	/**
	 * Samples of multisampling (MSAA); more than one smooth edges. With WebGL, and where no other effect needs to know more of the scene
	 * than its colours.
	 */
	samples = 1;
	fxaaEnabled = false;
	imageProcessingEnabled = true;
	bloomEnabled = false;
	/** Brightness from which on things bloom. */
	bloomThreshold = 0.9;
	bloomWeight = 0.15;
	/** Size of the blurred image as a part of the whole: the smaller, the faster and softer. */
	bloomScale = 0.5;
	/** Width of the glow, in pixels of a view 512 pixels high. */
	bloomKernel = 64;
	sharpenEnabled = false;
	readonly sharpen = new Sharpen();
	grainEnabled = false;
	readonly grain = new Grain();
	depthOfFieldEnabled = false;
	depthOfFieldBlurLevel: number = DepthOfFieldEffectBlurLevel.Low;
	readonly depthOfField = new DepthOfField();
	chromaticAberrationEnabled = false;
	readonly chromaticAberration = new ChromaticAberration();
	glowLayerEnabled = false;

	private readonly _imageProcessing = new ImageProcessing();
	private readonly _glowLayer = new GlowLayer();

	/** `hdr`: colours brighter than the screen's white count. They always do here. */
	constructor(name: string, _hdr: boolean, scene: Scene, cameras: readonly Camera[]) {
		super(name, scene, cameras);
	}

	override getClassName(): string {
		return "DefaultRenderingPipeline";
	}

	override hasTexture(texture: BaseTexture): boolean {
		return this._imageProcessing.colorGradingTexture === texture;
	}

	override get _readsDepth(): boolean {
		return this.depthOfFieldEnabled;
	}

	/** Null while this stage is off. */
	get imageProcessing(): ImageProcessing | null {
		return this.imageProcessingEnabled ? this._imageProcessing : null;
	}

	/** Null while this stage is off. */
	get glowLayer(): GlowLayer | null {
		return this.glowLayerEnabled ? this._glowLayer : null;
	}
}
