import { fxaa } from "three/addons/tsl/display/FXAANode.js";
import type { Node } from "three/webgpu";
import { asNode, tsl, type Value } from "../../shaderWords.ts";
import { toScreen } from "../../surface/finishColor.ts";
import type { EffectView } from "../effectView.ts";
import { inputPicture, Pass } from "../pass.ts";

/** Finds edges by their shades and smooths them. */
export class SmoothEdges {
	private readonly input = inputPicture();
	private readonly shades = new Pass("shades", () => tsl.vec4(toScreen(this.input.rgb), this.input.a));
	private readonly smoothed = new Pass("smoothEdges", () => {
		const node = fxaa(asNode<Node<"vec4">>(this.input)) as unknown as { updateBeforeType: string } & Value;
		// Several views may be drawn within one frame.
		node.updateBeforeType = "render";
		const color = tsl.vec4(node).toVar();
		return tsl.vec4(tsl.sRGBTransferEOTF(color.rgb), color.a);
	});

	draw(view: EffectView): void {
		this.input.value = view.color;
		const shades = view.render(this.shades, view.lend());
		this.input.value = shades.texture;
		view.paint(this.smoothed);
		view.giveBack(shades);
	}

	dispose(): void {
		this.shades.dispose();
		this.smoothed.dispose();
	}
}
