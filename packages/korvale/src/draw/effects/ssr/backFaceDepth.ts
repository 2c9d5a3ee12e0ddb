/*
 * Draws how far away the back faces of opaque objects lie, into one target that is kept across
 * calls. `draw` fits the target to the size, gathers the shown groups with a material that writes
 * distance instead of colour, and returns the target's texture. The next `draw` overwrites that
 * texture.
 */
import { BackSide, HalfFloatType, type Node, type NodeBuilder, RenderTarget } from "three/webgpu";
import { drawToTarget } from "../../drawToTarget.ts";
import type { RenderView } from "../../frame/renderView.ts";
import { MeshList } from "../../scene/meshList.ts";
import { OverrideMaterial } from "../../scene/overrideMaterial.ts";
import { OverrideMeshes } from "../../scene/overrideMeshes.ts";
import { asNode, tsl } from "../../tsl.ts";

/** Gives the distance from the camera, along its axis. */
class BackFaceMaterial extends OverrideMaterial {
	override setupOutput(_builder: NodeBuilder): Node {
		// In view space the camera looks along negative z, so the sign is turned: a point at z =
		// -5 gives 5.
		return asNode(tsl.vec4(tsl.positionView.z.negate(), 0, 0, 1));
	}
}

/** Depth of the back faces of all objects: between them and the front faces, objects are solid. */
export class BackFaceDepth {
	private readonly meshes = new MeshList();
	private readonly overrides = new OverrideMeshes((surface) => {
		const material = new BackFaceMaterial(surface);
		material.side = BackSide;
		return material;
	});
	private readonly target = new RenderTarget(1, 1, { type: HalfFloatType, samples: 0 });

	draw({ context, scene, drawnCamera }: RenderView, width: number, height: number) {
		const { renderer } = context.shared;
		this.target.setSize(width, height);
		this.meshes.set(scene.meshes);
		this.overrides.collect(context.meshes.groups, this.meshes, (group) => group.isShown && !group.isTransparent);
		drawToTarget(renderer, this.target, () => renderer.render(this.overrides.drawn, drawnCamera));
		return this.target.texture;
	}

	dispose(): void {
		this.overrides.dispose();
		this.target.dispose();
	}
}
