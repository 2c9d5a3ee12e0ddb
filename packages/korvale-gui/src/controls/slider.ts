import { Observable, RegisterClass } from "korvale";
import { type Box, type Brush, Control, type Size } from "./control.ts";

const changes = Symbol("changes");

/** Where the player chooses how much of something he wants, such as the volume: a bar with a knob on it. */
export class Slider extends Control {
	static override fields: typeof Control.fields = { value: "share", color: "color", background: "color" };

	/** From 0 at the left to 1 at the right. */
	value = 0.5;
	color = "white";
	/** Of the bar behind the knob. */
	background = "#3b3b46";
	[changes] = new Observable<Slider>();

	override getClassName(): string {
		return "Slider";
	}

	/** Told while the player drags the knob. */
	get onValueChangedObservable(): Observable<Slider> {
		return this[changes];
	}

	override get answersClicks(): boolean {
		return true;
	}

	protected override measure(): Size {
		return { width: 200, height: 24 };
	}

	/** The way of the middle of the knob. */
	private getWay({ left, width, height }: Box): { radius: number; start: number; length: number } {
		const radius = Math.min(width, height) / 2;
		return { radius, start: left + radius, length: width - 2 * radius };
	}

	/** Brings the knob to a place of the picture. */
	slideTo(x: number): void {
		const { start, length } = this.getWay(this.box);
		const value = length > 0 ? Math.min(1, Math.max(0, (x - start) / length)) : 0;
		if (value !== this.value) {
			this.value = value;
			this[changes].notify(this);
		}
	}

	protected override paint(brush: Brush, box: Box): void {
		const { radius, start, length } = this.getWay(box);
		const middle = box.top + box.height / 2;
		const knob = start + length * Math.min(1, Math.max(0, this.value));
		for (const [end, color] of [
			[start + length, this.background],
			[knob, this.color],
		] as const) {
			brush.beginPath();
			brush.roundRect(start - radius / 4, middle - radius / 4, end - start + radius / 2, radius / 2, radius / 4);
			brush.fillStyle = color;
			brush.fill();
		}
		brush.beginPath();
		brush.arc(knob, middle, radius, 0, 2 * Math.PI);
		brush.fill();
	}

	override dispose(): void {
		this[changes].clear();
	}
}

RegisterClass("KORVALE.GUI.Slider", Slider);
