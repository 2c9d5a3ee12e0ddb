import type { Camera } from "../cameras/index.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";
import { CameraEffect } from "./cameraEffect.ts";

export type IblShadowsSettings = Partial<
	Pick<IblShadowsRenderPipeline, "resolutionExp" | "sampleDirections" | "shadowRemanence" | "shadowOpacity">
>;

/** Off the effect's own values: meshes lead to the whole scene. */
const casters = Symbol("casters");

/**
 * Shadows of chosen meshes in image-based light: they fall away from the bright parts of the environment map.
 * Shadows follow meshes and environment by themselves.
 */
export class IblShadowsRenderPipeline extends CameraEffect {
	/** The depth map of each direction has 2 to the power of this pixels a side. */
	resolutionExp = 6;
	/** Directions of the environment map that cast shadows, in a measure that `shadowRemanence` multiplies. */
	sampleDirections = 2;
	/** From 0 to 1. The closer to 1, the more directions share a shadow, and the softer its edge. */
	shadowRemanence = 0.75;
	/** How much of the environment's light a shadow can take away. */
	shadowOpacity = 0.8;
	/** Surfaces show shadows. */
	hasReceivers = false;

	[casters] = new Set<AbstractMesh>();

	constructor(name: string, scene: Scene, settings: IblShadowsSettings = {}, cameras: readonly Camera[] = []) {
		super(name, scene, cameras);
		Object.assign(this, settings);
	}

	override getClassName(): string {
		return "IblShadowsRenderPipeline";
	}

	get shadowCasters(): ReadonlySet<AbstractMesh> {
		return this[casters];
	}

	/** Replaces all previous ones. */
	setShadowCasters(meshes: Iterable<AbstractMesh>): void {
		this[casters] = new Set(meshes);
	}

	/** All materials of the scene, later ones too. */
	addShadowReceivingMaterial(): void {
		this.hasReceivers = true;
	}
}
