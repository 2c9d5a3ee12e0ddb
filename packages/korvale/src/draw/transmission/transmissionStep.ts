/*
 * Gives transmissive surfaces an image of what stands behind them. While some material asks for
 * it, the scene is drawn without the transmissive meshes into a mipmapped target, which then goes
 * to the transmission shader together with the scene's clear colour. The shader reads coarser mip
 * levels for rougher surfaces. The check for need also frees the target, so the next draw makes a
 * new one.
 */
import type { Mesh, Object3D, RenderTarget } from "three/webgpu";
import { CustomMaterial, type PBRMaterial } from "../../materials/index.ts";
import { drawToTarget } from "../drawToTarget.ts";
import { setClearColor } from "../frame/clearColor.ts";
import type { RenderStep, RenderView, SceneContext } from "../frame/renderView.ts";
import type { SeenValues } from "../seenValues.ts";
import { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import { makeMipmappedTarget } from "../textures/mipmappedTarget.ts";
import { setTransmissionTexture } from "./transmissionShader.ts";

/** The transmission pass: draws the scene first without its transmissive meshes, which then show it refracted and blurred. */
export class TransmissionStep implements RenderStep {
	private readonly renderer: SceneContext["shared"]["renderer"];
	private target: RenderTarget | null = null;

	constructor({ shared }: SceneContext) {
		this.renderer = shared.renderer;
	}

	/** All that decides about this pass decides about the scene's own, too. */
	describe(): void {}

	isIdle(view: RenderView, seen: SeenValues): boolean {
		for (const material of view.scene.materials) {
			const { subSurface } = material as Partial<PBRMaterial>;
			if (subSurface) {
				seen.see(subSurface, "isRefractionEnabled");
			} else if (material instanceof CustomMaterial) {
				seen.see(material, "isTransmissive");
			}
		}
		return !this.isNeeded(view);
	}

	isNeeded({ scene }: RenderView): boolean {
		const isNeeded = scene.materials.some(
			(material) =>
				(material as Partial<PBRMaterial>).subSurface?.isRefractionEnabled || (material as Partial<CustomMaterial>).isTransmissive,
		);
		if (!isNeeded) {
			this.dispose();
		}
		return isNeeded;
	}

	draw({ scene, drawn, drawnCamera, width, height }: RenderView): void {
		const { renderer } = this;
		this.target ??= makeMipmappedTarget();
		this.target.setSize(width, height);
		// Holds only objects that were visible, parents included. That is why all of them can be
		// set back to true below: what was hidden before isn't in the list and stays hidden.
		const transmissive: Object3D[] = [];
		drawn.traverseVisible((object) => {
			const { material } = object as Partial<Mesh>;
			if (material instanceof SurfaceMaterial && material.isTransmissive) {
				transmissive.push(object);
			}
		});
		for (const object of transmissive) {
			object.visible = false;
		}
		// A draw that throws must not leave the meshes hidden for the scene's own pass.
		try {
			drawToTarget(renderer, this.target, () => {
				setClearColor(renderer, scene);
				// Alpha tells where something stands.
				renderer.setClearAlpha(0);
				renderer.render(drawn, drawnCamera);
			});
		} finally {
			for (const object of transmissive) {
				object.visible = true;
			}
		}
		setTransmissionTexture(this.target.texture, scene.clearColor);
	}

	/**
	 * Puts the shader's empty texture back; the clear colour stays as last set.
	 */
	hide(): void {
		setTransmissionTexture(null);
	}

	dispose(): void {
		this.target?.dispose();
		this.target = null;
	}
}
