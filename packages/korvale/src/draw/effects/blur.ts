import { type RenderTarget, Vector2 } from "three/webgpu";
import { tsl, type Value } from "../shaderWords.ts";
import type { EffectView } from "./effectView.ts";
import { inputPicture, Pass, place } from "./pass.ts";

/** Pixels looked at on each side. A wider blur works on a smaller picture. */
const reach = 8;
const widestInPixels = 3;

/** Blurs pictures evenly, by any width. Another width needs no new shader. */
export class Blur {
	private readonly input = inputPicture();
	private readonly between = inputPicture();
	private readonly width: Value = tsl.uniform(1, "float");
	// One for each direction: what a pass reads had better stay from picture to picture.
	private readonly steps = [new Vector2(), new Vector2()] as const;
	private readonly across = new Pass("blurAcross", () => this.spread(this.input, this.steps[0]));
	private readonly down = new Pass("blurDown", () => this.spread(this.between, this.steps[1]));
	private readonly halve = new Pass("halve", () => this.input.sample(place));

	private spread(picture: Value, direction: Vector2): Value {
		const step = tsl.uniform(direction, "vec2");
		const sum = tsl.vec4(0).toVar();
		const weights = tsl.float(0).toVar();
		for (let index = -reach; index <= reach; index++) {
			const weight = tsl.exp(tsl.float((-index * index) / 2).div(this.width.mul(this.width)));
			sum.addAssign(picture.sample(place.add(step.mul(index))).mul(weight));
			weights.addAssign(weight);
		}
		return sum.div(weights);
	}

	/**
	 * Blurs a lent target of this scale and gives it back; the result is lent, too. `width` is a third of the visible radius,
	 * in pixels of the whole picture.
	 */
	draw(view: EffectView, picture: RenderTarget, scale: number, width: number): RenderTarget {
		let [size, source] = [scale, picture];
		while (width * size > widestInPixels && Math.min(view.width, view.height) * size > 8) {
			size /= 2;
			this.input.value = source.texture;
			const smaller = view.render(this.halve, view.lend(size));
			view.giveBack(source);
			source = smaller;
		}
		this.width.value = Math.max(0.01, Math.min(width * size, widestInPixels * 2));
		const between = view.lend(size);
		this.steps[0].set(1 / source.width, 0);
		this.input.value = source.texture;
		view.render(this.across, between);
		this.steps[1].set(0, 1 / source.height);
		this.between.value = between.texture;
		view.render(this.down, source);
		view.giveBack(between);
		return source;
	}

	dispose(): void {
		for (const pass of [this.across, this.down, this.halve]) {
			pass.dispose();
		}
	}
}
