import { Vector4 } from "three/webgpu";
import type { DefaultRenderingPipeline } from "../../../postProcesses/index.ts";
import { tsl } from "../../shaderWords.ts";
import type { EffectView } from "../effectView.ts";
import { inputPicture, Pass, place } from "../pass.ts";

/** Bends red and blue light by different amounts, as simple lenses do. */
export class ChromaticAberrationStage {
	private readonly input = inputPicture();
	/** Amount as a part of the picture's width and height, how it grows. */
	private readonly amount = new Vector4();
	/** Centre, direction. */
	private readonly lens = new Vector4();
	private readonly pass = new Pass("chromaticAberration", () => {
		const amount = tsl.uniform(this.amount, "vec4");
		const lens = tsl.uniform(this.lens, "vec4");
		const fromCenter = place.sub(lens.xy).toVar();
		const distance = fromCenter.length().toVar();
		const outwards = fromCenter.div(tsl.max(distance, 0.0001));
		const hasDirection = lens.zw.length().greaterThan(0.0001);
		const direction = hasDirection.select(lens.zw, outwards);
		// Twice the distance: a whole amount at the picture's edge.
		const strength = tsl.max(distance.mul(2), 0.0001).pow(amount.z);
		const shift = direction.mul(amount.xy).mul(strength).toVar();
		const color = this.input.sample(place).toVar();
		const red = this.input.sample(place.add(shift)).r;
		const blue = this.input.sample(place.sub(shift)).b;
		return tsl.vec4(red, color.g, blue, color.a);
	});

	draw({ chromaticAberration }: DefaultRenderingPipeline, view: EffectView): void {
		const { aberrationAmount, radialIntensity, direction, centerPosition } = chromaticAberration;
		const length = Math.hypot(direction.x, direction.y) || 1;
		this.amount.set(aberrationAmount / view.width, aberrationAmount / view.height, radialIntensity, 0);
		// The picture's own places count from its top.
		this.lens.set(centerPosition.x, 1 - centerPosition.y, direction.x / length, -direction.y / length);
		this.input.value = view.color;
		view.paint(this.pass);
	}

	dispose(): void {
		this.pass.dispose();
	}
}
