import { type RenderTarget, Vector2 } from "three/webgpu";
import { tsl, type Value } from "../tsl.ts";
import type { EffectComposer } from "./effectComposer.ts";
import { FullScreenPass, inputTexture, passUv } from "./fullScreenPass.ts";

/** Pixels read on each side. A wider blur works on a smaller target. */
const reach = 8;
const maxPixelWidth = 3;

/** A Gaussian blur of any width. Another width needs no new shader. */
export class Blur {
	private readonly input = inputTexture();
	private readonly between = inputTexture();
	private readonly width: Value = tsl.uniform(1, "float");
	// One for each direction: uniforms that stay the same from frame to frame aren't uploaded again.
	private readonly steps = [new Vector2(), new Vector2()] as const;
	private readonly across = new FullScreenPass("blurAcross", () => this.spread(this.input, this.steps[0]));
	private readonly down = new FullScreenPass("blurDown", () => this.spread(this.between, this.steps[1]));
	private readonly halve = new FullScreenPass("halve", () => this.input.sample(passUv));

	private spread(texture: Value, direction: Vector2): Value {
		const step = tsl.uniform(direction, "vec2");
		const sum = tsl.vec4(0).toVar();
		const weights = tsl.float(0).toVar();
		for (let index = -reach; index <= reach; index++) {
			const weight = tsl.exp(tsl.float((-index * index) / 2).div(this.width.mul(this.width)));
			sum.addAssign(texture.sample(passUv.add(step.mul(index))).mul(weight));
			weights.addAssign(weight);
		}
		return sum.div(weights);
	}

	/**
	 * Blurs a lent target of this scale and gives it back; the result is lent, too. `width` is a third of the visible radius,
	 * in pixels of the whole frame.
	 */
	draw(composer: EffectComposer, target: RenderTarget, scale: number, width: number): RenderTarget {
		let [size, source] = [scale, target];
		while (width * size > maxPixelWidth && Math.min(composer.width, composer.height) * size > 8) {
			size /= 2;
			this.input.value = source.texture;
			const smaller = composer.render(this.halve, composer.lend(size));
			composer.giveBack(source);
			source = smaller;
		}
		this.width.value = Math.max(0.01, Math.min(width * size, maxPixelWidth * 2));
		const between = composer.lend(size);
		this.steps[0].set(1 / source.width, 0);
		this.input.value = source.texture;
		composer.render(this.across, between);
		this.steps[1].set(0, 1 / source.height);
		this.between.value = between.texture;
		composer.render(this.down, source);
		composer.giveBack(between);
		return source;
	}

	dispose(): void {
		for (const pass of [this.across, this.down, this.halve]) {
			pass.dispose();
		}
	}
}
