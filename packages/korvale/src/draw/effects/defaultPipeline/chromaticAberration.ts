import { Vector4 } from "three/webgpu";
import type { DefaultRenderingPipeline } from "../../../postProcesses/index.ts";
import { tsl, type Value } from "../../tsl.ts";
import type { EffectComposer } from "../effectComposer.ts";
import { passUv } from "../fullScreenPass.ts";

/** Refracts red and blue light by different amounts, as simple lenses do. */
export class ChromaticAberration {
	/** Amount as a share of the frame's width and height, how it grows. */
	private readonly amount = new Vector4();
	/** Centre, direction. */
	private readonly lens = new Vector4();

	/** The colour that the lens shows at the present pixel. */
	sample(colorAt: (at: Value) => Value): Value {
		const amount = tsl.uniform(this.amount, "vec4");
		const lens = tsl.uniform(this.lens, "vec4");
		const color = tsl.vec4(colorAt(passUv)).toVar();
		tsl.If(amount.x.notEqual(0), () => {
			const fromCenter = passUv.sub(lens.xy).toVar();
			const distance = fromCenter.length().toVar();
			const outwards = fromCenter.div(tsl.max(distance, 0.0001));
			const hasDirection = lens.zw.length().greaterThan(0.0001);
			const direction = hasDirection.select(lens.zw, outwards);
			// Twice the distance: a whole amount at the frame's edge.
			const strength = tsl.max(distance.mul(2), 0.0001).pow(amount.z);
			const shift = direction.mul(amount.xy).mul(strength).toVar();
			color.assign(tsl.vec4(colorAt(passUv.add(shift)).r, color.g, colorAt(passUv.sub(shift)).b, color.a));
		});
		return color;
	}

	show({ chromaticAberrationEnabled, chromaticAberration }: DefaultRenderingPipeline, composer: EffectComposer): void {
		const { aberrationAmount, radialIntensity, direction, centerPosition } = chromaticAberration;
		const amount = chromaticAberrationEnabled ? aberrationAmount * composer.pixelSize : 0;
		const length = Math.hypot(direction.x, direction.y) || 1;
		this.amount.set(amount / composer.width, amount / composer.height, radialIntensity, 0);
		// Texture coordinates count from the top.
		this.lens.set(centerPosition.x, 1 - centerPosition.y, direction.x / length, -direction.y / length);
	}
}
