import { assistantIconColors } from "../../assistant-icon.tsx";

/*
 * Computes coloured smoke along the edge of a panel that slides open. It is a function of time and doesn't depend on the frame
 * rate. smoke-effect.ts draws it.
 */

/** How long it takes to vanish after the panel has stopped, in milliseconds. */
export const dissipationDuration = 900;
const puffsPerMillisecond = 0.6;
const firstPuffs = 40;

interface Puff {
	x: number;
	y: number;
	color: string;
	push: number;
	radius: number;
	growth: number;
	velocityX: number;
	velocityY: number;
	/** How far it may enter the sliding panel. */
	overlap: number;
	swirlPhase: number;
	swirlSpeed: number;
	swirlStrength: number;
	opacity: number;
	spawnTime: number;
	fadeDuration: number;
}

export const easeOutCubic = (x: number): number => 1 - (1 - x) ** 3;

/** Lengths are pixels of the window. */
export class Smoke {
	puffs: Puff[] = [];
	/** The mean position of the puffs. */
	centre: number;
	/** Milliseconds since the panel has stopped. */
	dissipation = 0;
	private _elapsed = 0;
	private _edge: number;
	private _velocity = 0;
	private _due = firstPuffs;

	constructor(
		width: number,
		private readonly _height: number,
		private readonly _opacity: number,
		private readonly _slideDuration: number,
		/** Only called while the panel slides, since it blocks the main thread. */
		private readonly _getPanelLeft: () => number,
	) {
		this.centre = width;
		this._edge = width;
	}

	/** Computes the state at a time since the beginning. False when nothing is left. */
	move(elapsed: number): boolean {
		const passed = elapsed - this._elapsed;
		const step = Math.min(50, passed) / 1000;
		this._elapsed = elapsed;
		const isSliding = elapsed <= this._slideDuration;
		if (isSliding) {
			const edge = this._getPanelLeft();
			this._velocity = step > 0 ? (edge - this._edge) / step : 0;
			this._edge = edge;
			this._due += passed * puffsPerMillisecond;
			this._release(Math.floor(this._due));
			this._due %= 1;
		}
		this.dissipation = Math.max(0, elapsed - this._slideDuration);
		this._movePuffs(step, isSliding);
		return isSliding || this.puffs.length > 0;
	}

	private _release(count: number) {
		const random = (from: number, range: number) => from + Math.random() * range;
		const colors = assistantIconColors.length;
		for (let released = 0; released < count; released++) {
			const y = random(0, this._height);
			const index = Math.floor((y / this._height) * colors + (Math.random() - 0.5) * 1.5);
			const push = random(0.35, 0.45);
			this.puffs.push({
				y,
				color: assistantIconColors[(index + colors) % colors]!,
				push,
				x: this._edge + (Math.random() - 0.6) * 100,
				radius: random(60, 90),
				growth: random(50, 80),
				velocityX: this._velocity * push * Math.random(),
				velocityY: (Math.random() - 0.5) * 240,
				overlap: random(0, 50),
				swirlPhase: random(0, 2 * Math.PI),
				swirlSpeed: random(2, 4) * (Math.random() < 0.5 ? -1 : 1),
				swirlStrength: random(150, 350),
				opacity: this._opacity * random(0.5, 0.5),
				spawnTime: this._elapsed,
				fadeDuration: dissipationDuration * random(0.5, 0.5),
			});
		}
	}

	private _movePuffs(step: number, isSliding: boolean) {
		const drag = Math.exp(-2.2 * step);
		const take = 1 - Math.exp(-20 * step);
		const seconds = this._elapsed / 1000;
		for (const puff of this.puffs) {
			const pushed = this._velocity * puff.push;
			// The edge pushes the smoke, but never pulls it.
			if (isSliding && pushed < puff.velocityX) {
				puff.velocityX += (pushed - puff.velocityX) * take;
			}
			const angle = puff.swirlPhase + seconds * puff.swirlSpeed;
			puff.velocityX = (puff.velocityX + Math.cos(angle) * puff.swirlStrength * step) * drag;
			puff.velocityY = (puff.velocityY + (Math.sin(angle) * puff.swirlStrength - 30) * step) * drag;
			puff.x += puff.velocityX * step;
			puff.y += puff.velocityY * step;
			if (isSliding) {
				puff.x = Math.min(puff.x, this._edge + puff.overlap);
			}
			puff.radius += puff.growth * step * (this.dissipation > 0 ? 1.8 : 1);
		}
		if (this.puffs.length > 0) {
			this.centre = this.puffs.reduce((sum, { x }) => sum + x, 0) / this.puffs.length;
		}
		this.puffs = this.puffs.filter(({ fadeDuration }) => fadeDuration > this.dissipation);
	}

	getAlpha({ opacity, spawnTime, fadeDuration }: Puff): number {
		const fadeIn = Math.min(1, (this._elapsed - spawnTime) / 80);
		return opacity * fadeIn * (1 - easeOutCubic(Math.min(1, this.dissipation / fadeDuration)));
	}
}
