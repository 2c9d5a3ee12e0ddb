/*
 * Renders a second picture of the scene that lacks its glass and hands it to the glass shader.
 * `rests` notes the material flags that matter and tells whether there is nothing to do. `draw`
 * hides the glass, renders the rest into a target of the picture's size, shows the glass again and
 * passes the texture on. The target is made at the first draw and freed when `isNeeded` finds no
 * glass.
 */
import type { Mesh, Object3D, RenderTarget } from "three/webgpu";
import { PaintedMaterial, type PBRMaterial } from "../../materials/index.ts";
import { drawAside } from "../drawAside.ts";
import { setClearColor } from "../frame/clearColor.ts";
import type { Picture, PictureStep, Stage } from "../frame/picture.ts";
import type { SeenValues } from "../seenValues.ts";
import { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import { makePictureTarget } from "../textures/pictureTarget.ts";
import { showBehindGlass } from "./glassShader.ts";

/** Draws the scene without its glass first, so that the glass can show it bent and frosted. */
export class BehindGlass implements PictureStep {
	private readonly renderer: Stage["studio"]["renderer"];
	private target: RenderTarget | null = null;

	constructor({ studio }: Stage) {
		this.renderer = studio.renderer;
	}

	/** All that decides about this picture decides about the scene's own, too. */
	describe(): void {}

	/**
	 * Flags are noted whether they are on or off, so a material that isn't glass yet is recorded
	 * too.
	 */
	rests(picture: Picture, seen: SeenValues): boolean {
		for (const material of picture.scene.materials) {
			const { subSurface } = material as Partial<PBRMaterial>;
			if (subSurface) {
				seen.see(subSurface, "isRefractionEnabled");
			} else if (material instanceof PaintedMaterial) {
				seen.see(material, "isGlass");
			}
		}
		return !this.isNeeded(picture);
	}

	isNeeded({ scene }: Picture): boolean {
		const isNeeded = scene.materials.some(
			(material) => (material as Partial<PBRMaterial>).subSurface?.isRefractionEnabled || (material as Partial<PaintedMaterial>).isGlass,
		);
		if (!isNeeded) {
			// The question has a side effect: without glass, the target is freed here, and the
			// next `draw` makes another.
			this.dispose();
		}
		return isNeeded;
	}

	draw({ scene, drawn, drawnCamera, width, height }: Picture): void {
		const { renderer } = this;
		this.target ??= makePictureTarget();
		this.target.setSize(width, height);
		const glass: Object3D[] = [];
		drawn.traverseVisible((object) => {
			const { material } = object as Partial<Mesh>;
			if (material instanceof SurfaceMaterial && material.isGlass) {
				glass.push(object);
			}
		});
		// The list holds only objects that were visible, so setting each to true afterwards
		// reveals nothing that was hidden before.
		for (const object of glass) {
			object.visible = false;
		}
		try {
			drawAside(renderer, this.target, () => {
				setClearColor(renderer, scene);
				// It tells where something stands.
				renderer.setClearAlpha(0);
				renderer.render(drawn, drawnCamera);
			});
		} finally {
			for (const object of glass) {
				object.visible = true;
			}
		}
		showBehindGlass(this.target.texture, scene.clearColor);
	}

	/**
	 * Keeps the target, so a later `draw` can use it again.
	 */
	hide(): void {
		showBehindGlass(null);
	}

	dispose(): void {
		this.target?.dispose();
		this.target = null;
	}
}
