/*
 * Renders the selected meshes with override materials into a mask of the view's size, then lays a
 * full-screen quad over the picture that colours the pixels near the mask but not inside it.
 * `prepare` copies the layer's selection into `selected`, and `describe`, `isNeeded` and `draw` go
 * by that list. Mask and quad are made together at the first `draw` and used again until
 * `dispose`. Colour and thickness reach the quad's shader as uniforms, so a change of either needs
 * no new material.
 */
import { Color, NodeMaterial, QuadMesh, RenderTarget, type WebGPURenderer } from "three/webgpu";
import type { SelectionOutlineLayer } from "../../layers/index.ts";
import { Constants } from "../../misc/constants.ts";
import type { Scene } from "../../scene/index.ts";
import { drawToTarget } from "../drawToTarget.ts";
import type { RenderStep, RenderView, SceneContext } from "../frame/renderView.ts";
import type { ViewSnapshot } from "../frame/viewSnapshot.ts";
import { MeshList } from "../scene/meshList.ts";
import { OverrideMaterial, overrideRows } from "../scene/overrideMaterial.ts";
import { OverrideMeshes } from "../scene/overrideMeshes.ts";
import type { SeenValues } from "../seenValues.ts";
import { setBlending } from "../surface/blending.ts";
import { asNode, tsl, type Value } from "../tsl.ts";
import { ValueTable } from "../valueTable.ts";

/** Samples around a pixel that look for the selection. */
const sampleCount = 12;

/** Draws an outline around the selected meshes of a scene, over everything else. */
export class SelectionOutline implements RenderStep {
	readonly comesAfter = true;
	private readonly renderer: WebGPURenderer;
	private readonly overrides = new OverrideMeshes((surface) => new OverrideMaterial(surface));
	private readonly values = new ValueTable(overrideRows);
	private readonly selected = new MeshList();
	private target: RenderTarget | null = null;
	private outline: QuadMesh | null = null;
	private readonly colorValue = new Color();
	private readonly color: Value = tsl.uniform(this.colorValue, "color");
	private readonly thickness = tsl.uniform(4, "float");

	constructor({ shared }: SceneContext) {
		this.renderer = shared.renderer;
		this.values.take();
	}

	prepare({ scene }: RenderView): void {
		const layer = findLayer(scene);
		// When the layer has gone, the list is emptied once more; from then on its size is 0 and
		// nothing is written. A layer that is switched off empties it too.
		if (layer || this.selected.size > 0) {
			this.selected.set(layer?.isEnabled ? layer.selection : []);
		}
	}

	describe({ scene }: RenderView, snapshot: ViewSnapshot): void {
		snapshot.add(this.selected.version);
		const layer = this.selected.size > 0 ? findLayer(scene) : null;
		if (layer) {
			const { outlineColor, outlineThickness } = layer;
			snapshot.addAll([outlineColor.r, outlineColor.g, outlineColor.b, outlineThickness]);
		}
	}

	isIdle({ scene }: RenderView, seen: SeenValues): boolean {
		seen.seeList(scene, "effectLayers");
		// A scene without layers isn't enough: the list may still hold the former selection until
		// `prepare` has emptied it.
		return scene.effectLayers.length === 0 && this.selected.size === 0;
	}

	isNeeded(): boolean {
		return this.selected.size > 0;
	}

	reach({ scene }: RenderView): number {
		return findLayer(scene)?.outlineThickness ?? 0;
	}

	draw({ context, scene, drawnCamera, width, height }: RenderView): void {
		const layer = findLayer(scene);
		if (!layer) {
			return;
		}
		const { renderer } = this;
		const target = this.openTarget(width, height);
		this.values.write(0, "dithering", 0, 0, 0, 0);
		this.values.bind();
		this.overrides.collect(context.meshes.groups, this.selected, () => true);
		drawToTarget(renderer, target, () => renderer.render(this.overrides.drawn, drawnCamera));

		const { r, g, b } = layer.outlineColor;
		this.colorValue.setRGB(r, g, b);
		this.thickness.value = layer.outlineThickness;
		const { autoClear } = renderer;
		// With `autoClear` left on, rendering the quad would first wipe the picture that the
		// outline is laid over. The former value is put back afterwards, as the renderer is
		// shared.
		renderer.autoClear = false;
		this.outline!.render(renderer);
		renderer.autoClear = autoClear;
	}

	private openTarget(width: number, height: number): RenderTarget {
		if (!this.target) {
			this.target = new RenderTarget(width, height, { samples: 0, depthBuffer: false });
			// The quad's shader samples the texture of this very target, so the two are made in
			// one step. Later sizes go through `setSize`, which keeps the target and with it the
			// shader.
			this.outline = new QuadMesh(this.makeMaterial(this.target));
		}
		this.target.setSize(width, height);
		// The camera may fill a part of the frame only.
		this.renderer.getViewport(this.target.viewport);
		return this.target;
	}

	private makeMaterial(target: RenderTarget): NodeMaterial {
		const { vec2, vec4, float, max } = tsl;
		const mask = tsl.texture(target.texture);
		const material = new NodeMaterial();
		material.fragmentNode = asNode(
			tsl.Fn(() => {
				// One pixel of the mask in texture coordinates, so that the thickness counts in
				// pixels: at a width of 800 it is 0.00125 across, and a thickness of 4 reaches
				// 0.005 far.
				const pixel = vec2(1, 1)
					.div(vec2(tsl.textureSize(mask, tsl.int(0))))
					.toVar();
				const near = float(0).toVar();
				// These loops run while the shader is built and leave 24 samples in it: 12
				// directions, 30 degrees apart, at half and at full thickness. The inner ring
				// finds parts of the selection that are thinner than the outline and would slip
				// between the pixel and the outer ring.
				for (let index = 0; index < sampleCount; index++) {
					const angle = (index / sampleCount) * Math.PI * 2;
					for (const share of [0.5, 1]) {
						const offset = vec2(Math.cos(angle) * share, Math.sin(angle) * share)
							.mul(this.thickness)
							.mul(pixel);
						near.assign(max(near, mask.sample(tsl.screenUV.add(offset)).r));
					}
				}
				const inside = mask.sample(tsl.screenUV).r;
				// Outside but near, `near` 1 and `inside` 0 give an alpha of 1; within the
				// selection both are 1 and the alpha is 0, so the mesh itself stays uncovered.
				return vec4(this.color, near.mul(inside.oneMinus()));
			})(),
		);
		setBlending(material, true, Constants.ALPHA_COMBINE);
		material.depthTest = false;
		material.depthWrite = false;
		return material;
	}

	dispose(): void {
		this.overrides.dispose();
		this.values.dispose();
		this.target?.dispose();
		(this.outline?.material as NodeMaterial | undefined)?.dispose(); // made here
		this.target = this.outline = null;
	}
}

function findLayer({ effectLayers }: Scene): SelectionOutlineLayer | undefined {
	return effectLayers.find((layer) => layer.getClassName?.() === "SelectionOutlineLayer") as SelectionOutlineLayer | undefined; // told by its class name
}
