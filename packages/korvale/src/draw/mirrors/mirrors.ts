/*
 * Draws, for each custom material whose mirror has a filled render list, the listed meshes as a
 * reflected camera sees them into a target of its own. `prepare` brings the map of mirrors in line
 * with the scene's materials and has to run before `draw`, which goes through that map. An entry's
 * texture is lent out when it is opened and taken back when it is forgotten. One `MirrorCamera`
 * serves the mirrors in turn, so a reflection has to be drawn before the next one is computed.
 */
import type { RenderTarget } from "three/webgpu";
import { CustomMaterial, type Material } from "../../materials/index.ts";
import { drawToTarget } from "../drawToTarget.ts";
import type { RenderStep, RenderView, SceneContext } from "../frame/renderView.ts";
import type { ViewSnapshot } from "../frame/viewSnapshot.ts";
import { MeshList } from "../scene/meshList.ts";
import { OverrideMeshes } from "../scene/overrideMeshes.ts";
import type { SeenValues } from "../seenValues.ts";
import { makeMipmappedTarget } from "../textures/mipmappedTarget.ts";
import { MirrorCamera } from "./mirrorCamera.ts";

interface Mirror {
	readonly meshes: MeshList;
	readonly overrides: OverrideMeshes;
	readonly target: RenderTarget;
}

/** Planar reflections: draws what flat surfaces, such as water, reflect, before the scene itself is drawn. */
export class Mirrors implements RenderStep {
	private readonly shared: SceneContext["shared"];
	private readonly camera = new MirrorCamera();
	private readonly mirrors = new Map<CustomMaterial, Mirror>();

	constructor({ shared }: SceneContext) {
		this.shared = shared;
	}

	prepare({ scene }: RenderView): void {
		const mirrorMaterials = scene.materials.filter(isMirror);
		// A `Map` allows the entry being visited to be deleted; the loop goes on with the next
		// one.
		for (const [material, mirror] of this.mirrors) {
			if (!mirrorMaterials.includes(material)) {
				this.forget(material, mirror);
			}
		}
		for (const material of mirrorMaterials) {
			this.open(material).meshes.set(material.mirror!.renderList!); // asked in `isMirror`
		}
	}

	describe(_view: RenderView, snapshot: ViewSnapshot): void {
		for (const { meshes } of this.mirrors.values()) {
			snapshot.add(meshes.version);
		}
	}

	isIdle({ scene }: RenderView, seen: SeenValues): boolean {
		// Goes by the scene's materials and not by the map, so that a custom material without a
		// mirror is looked at too and can gain one later.
		for (const material of scene.materials) {
			if (!(material instanceof CustomMaterial)) {
				continue;
			}
			seen.see(material, "mirror");
			if (material.mirror?.renderList) {
				seen.seeList(material.mirror, "renderList");
			}
		}
		return this.mirrors.size === 0;
	}

	isNeeded(): boolean {
		return this.mirrors.size > 0;
	}

	draw({ context, scene, drawnCamera, width, height }: RenderView): void {
		const { renderer } = this.shared;
		const { lights } = context;
		for (const [material, mirror] of this.mirrors) {
			// The first enabled mesh with this material sets the height of the mirror. Others with
			// the same material share its reflection, so they should lie at the same height.
			const mesh = scene.meshes.find((mesh) => mesh.material === material && mesh.isEnabled());
			if (!mesh) {
				continue;
			}
			const camera = this.camera.reflect(mesh.getAbsolutePosition().y, drawnCamera);
			mirror.overrides.collect(context.meshes.groups, mirror.meshes, ({ isShown }) => isShown);
			// Half the size in each direction, rounded up: 1279 by 719 gives 640 by 360, and a
			// side of 1 stays 1 and never becomes 0.
			mirror.target.setSize(Math.ceil(width / 2), Math.ceil(height / 2));
			lights.updateClusters(camera);
			drawToTarget(renderer, mirror.target, () => renderer.render(mirror.overrides.drawn, camera));
		}
		// The clusters were last built for a reflected camera; the scene itself needs those of its
		// own camera again.
		lights.updateClusters(drawnCamera);
	}

	private open(material: CustomMaterial): Mirror {
		let mirror = this.mirrors.get(material);
		if (!mirror) {
			mirror = { meshes: new MeshList(), overrides: new OverrideMeshes((surface) => surface), target: makeMipmappedTarget() };
			this.mirrors.set(material, mirror);
			this.shared.textures.lend(material.mirror!, mirror.target.texture); // those without one aren't opened
		}
		return mirror;
	}

	private forget(material: CustomMaterial, { overrides, target }: Mirror): void {
		this.mirrors.delete(material);
		// Comes before the target is disposed, so that the texture is no longer lent out when it
		// goes.
		this.shared.textures.takeBack(target.texture);
		overrides.dispose();
		target.dispose();
	}

	dispose(): void {
		for (const [material, mirror] of this.mirrors) {
			this.forget(material, mirror);
		}
	}
}

function isMirror(material: Material): material is CustomMaterial {
	return material instanceof CustomMaterial && (material.mirror?.renderList?.length ?? 0) > 0;
}
