import { BackSide, HalfFloatType, type Node, type NodeBuilder, RenderTarget } from "three/webgpu";
import { drawAside } from "../../drawAside.ts";
import type { Picture } from "../../frame/picture.ts";
import { MeshList } from "../../scene/meshList.ts";
import { StandInMaterial } from "../../scene/standInMaterial.ts";
import { StandIns } from "../../scene/standIns.ts";
import { asNode, tsl } from "../../shaderWords.ts";

/** Gives the distance from the camera, along its axis. */
class FarSideMaterial extends StandInMaterial {
	override setupOutput(_builder: NodeBuilder): Node {
		// The camera looks along negative z in view space, so a point at z = -5 gives 5.
		return asNode(tsl.vec4(tsl.positionView.z.negate(), 0, 0, 1));
	}
}

/** How far away the far sides of all things are: between them and the near ones, things are solid. */
export class FarSides {
	private readonly meshes = new MeshList();
	private readonly standIns = new StandIns((surface) => {
		const material = new FarSideMaterial(surface);
		material.side = BackSide;
		return material;
	});
	private readonly target = new RenderTarget(1, 1, { type: HalfFloatType, samples: 0 });

	draw({ stage, scene, drawnCamera }: Picture, width: number, height: number) {
		const { renderer } = stage.studio;
		this.target.setSize(width, height);
		this.meshes.set(scene.meshes);
		// Hidden and see-through groups stay out, so a pane doesn't count as a solid body.
		this.standIns.gather(stage.meshes.groups, this.meshes, (group) => group.isShown && !group.isSeeThrough);
		drawAside(renderer, this.target, () => renderer.render(this.standIns.drawn, drawnCamera));
		return this.target.texture;
	}

	dispose(): void {
		this.standIns.dispose();
		this.target.dispose();
	}
}
