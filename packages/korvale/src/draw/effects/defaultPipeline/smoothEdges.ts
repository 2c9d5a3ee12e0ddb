import { fxaa } from "three/addons/tsl/display/FXAANode.js";
import type { Node } from "three/webgpu";
import { asNode, tsl, type Value } from "../../shaderWords.ts";
import type { EffectView } from "../effectView.ts";
import { inputPicture, Pass } from "../pass.ts";

/** Finds edges in a picture of shades and smooths them. */
export class SmoothEdges {
	private readonly input = inputPicture();
	private readonly endsInLight = tsl.uniform(0, "float");
	private readonly pass = new Pass("smoothEdges", () => {
		const node = fxaa(asNode<Node<"vec4">>(this.input)) as unknown as { updateBeforeType: string } & Value;
		// Several views may be drawn within one frame.
		node.updateBeforeType = "render";
		const color = tsl.vec4(node).toVar();
		return tsl.vec4(this.endsInLight.greaterThan(0.5).select(tsl.sRGBTransferEOTF(color.rgb), color.rgb), color.a);
	});

	/** `endsInLight` false: later stages go on with shades. */
	draw(view: EffectView, endsInLight: boolean): void {
		this.endsInLight.value = endsInLight ? 1 : 0;
		this.input.value = view.color;
		view.paint(this.pass);
	}

	dispose(): void {
		this.pass.dispose();
	}
}
