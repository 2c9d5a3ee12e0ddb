/*
 * Smooths the composer's colour in one full-screen pass around three's FXAA node and hands the
 * result on through `applyResult`. `draw` sets the input and the switch for linear output first,
 * as the pass reads both when it runs.
 */
import { fxaa } from "three/addons/tsl/display/FXAANode.js";
import type { Node } from "three/webgpu";
import { asNode, tsl, type Value } from "../../tsl.ts";
import type { EffectComposer } from "../effectComposer.ts";
import { FullScreenPass, inputTexture } from "../fullScreenPass.ts";
import { applyResult, type Result } from "./result.ts";

/** Antialiasing (FXAA): finds edges in sRGB values and smooths them. */
export class FxaaPass {
	private readonly input = inputTexture();
	private readonly isLinear = tsl.uniform(0, "float");
	private readonly pass = new FullScreenPass("fxaa", () => {
		const node = fxaa(asNode<Node<"vec4">>(this.input)) as unknown as { updateBeforeType: string } & Value;
		// Several views may be drawn within one frame.
		node.updateBeforeType = "render";
		const color = tsl.vec4(node).toVar();
		// Converted only after the smoothing, which compares sRGB values. Alpha is passed on
		// unconverted.
		return tsl.vec4(this.isLinear.greaterThan(0.5).select(tsl.sRGBTransferEOTF(color.rgb), color.rgb), color.a);
	});

	draw(composer: EffectComposer, result: Result): void {
		this.isLinear.value = result === "linear" ? 1 : 0;
		this.input.value = composer.color;
		applyResult(composer, this.pass, result);
	}

	dispose(): void {
		this.pass.dispose();
	}
}
