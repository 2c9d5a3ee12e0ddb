import { assistantIconColors } from "../../assistant-icon.tsx";

/*
 * Coloured smoke along the edge of the panel while it slides open for the first time. It is soft, so it is drawn small, then
 * blurred and stretched. All movement is a function of time, whatever the frame rate.
 */

/** Milliseconds until it is gone, once the panel rests. */
const dissipationDuration = 900;
const canvasScale = 0.5;
const backdropWidth = 360;
/** The point of the blurring band that lies on the smoke. */
const backdropCentre = 0.3;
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

const easeOutCubic = (x: number) => 1 - (1 - x) ** 3;

/** "#rrggbb" → "#rrggbbaa" */
export const withAlpha = (color: string, alpha: number): string =>
	color +
	Math.round(alpha * 255)
		.toString(16)
		.padStart(2, "0");

export class AssistantSmokeEffect {
	private readonly _width = innerWidth;
	private readonly _height = innerHeight;
	private readonly _isDark = document.documentElement.classList.contains("dark");
	private readonly _overlay = document.createElement("div");
	private readonly _band = document.createElement("div");
	private readonly _canvas = document.createElement("canvas");
	private readonly _context = this._canvas.getContext("2d")!; // every page can draw
	private _puffs: Puff[] = [];
	private _start: number | null = null;
	private _elapsed = 0;
	private _edge = this._width;
	private _velocity = 0;
	private _due = firstPuffs;
	private _centre = this._width;

	constructor(
		private readonly _getPanelLeft: () => number,
		private readonly _slideDuration: number,
	) {
		// No opacity, filter or mask here: the band would blur only what lies within.
		this._overlay.style.cssText = "position:fixed;inset:0;z-index:9999;overflow:hidden;pointer-events:none";
		const mask = "linear-gradient(to right, transparent, black 30%, black 55%, transparent)";
		this._band.style.cssText = `position:absolute;inset:0 auto 0 0;width:${backdropWidth}px;backdrop-filter:blur(8px);mask-image:${mask};transform-origin:${backdropCentre * 100}% 50%;transform:translateX(${this._width}px)`;
		this._canvas.width = Math.ceil(this._width * canvasScale);
		this._canvas.height = Math.ceil(this._height * canvasScale);
		this._canvas.style.cssText = `position:absolute;inset:0;width:100%;height:100%;filter:blur(10px);mix-blend-mode:${this._isDark ? "screen" : "normal"}`;
		this._overlay.append(this._band, this._canvas);
		document.body.append(this._overlay);
		requestAnimationFrame(this._update);
	}

	private readonly _update = (time: number) => {
		this._start ??= time;
		const elapsed = time - this._start;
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
		const dissipation = Math.max(0, elapsed - this._slideDuration);
		this._move(step, isSliding, dissipation);
		this._draw(dissipation);
		const progress = easeOutCubic(Math.min(1, dissipation / (dissipationDuration * 0.8)));
		this._band.style.opacity = String(1 - progress);
		this._band.style.transform = `translateX(${this._centre - backdropCentre * backdropWidth}px) scaleX(${1 + 0.6 * progress})`;
		if (!isSliding && this._puffs.length === 0) {
			this._overlay.remove();
			// It would keep its pixels until it is collected.
			this._canvas.width = this._canvas.height = 0;
		} else {
			requestAnimationFrame(this._update);
		}
	};

	private _release(count: number) {
		const random = (from: number, range: number) => from + Math.random() * range;
		const colors = assistantIconColors.length;
		for (let released = 0; released < count; released++) {
			const y = random(0, this._height);
			const place = Math.floor((y / this._height) * colors + (Math.random() - 0.5) * 1.5);
			const push = random(0.35, 0.45);
			this._puffs.push({
				y,
				color: assistantIconColors[(place + colors) % colors]!,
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
				opacity: (this._isDark ? 0.4 : 0.26) * random(0.5, 0.5),
				spawnTime: this._elapsed,
				fadeDuration: dissipationDuration * random(0.5, 0.5),
			});
		}
	}

	private _move(step: number, isSliding: boolean, dissipation: number) {
		const drag = Math.exp(-2.2 * step);
		const take = 1 - Math.exp(-20 * step);
		const seconds = this._elapsed / 1000;
		for (const puff of this._puffs) {
			const pushed = this._velocity * puff.push;
			// The edge pushes the smoke, and never holds it back.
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
			puff.radius += puff.growth * step * (dissipation > 0 ? 1.8 : 1);
		}
		if (this._puffs.length > 0) {
			this._centre = this._puffs.reduce((sum, { x }) => sum + x, 0) / this._puffs.length;
		}
		this._puffs = this._puffs.filter(({ fadeDuration }) => fadeDuration > dissipation);
	}

	private _draw(dissipation: number) {
		const context = this._context;
		context.resetTransform();
		context.globalCompositeOperation = "source-over";
		context.clearRect(0, 0, this._canvas.width, this._canvas.height);
		context.globalCompositeOperation = this._isDark ? "screen" : "source-over";
		for (const { x, y, radius, color, velocityX, velocityY, opacity, spawnTime, fadeDuration } of this._puffs) {
			const fadeIn = Math.min(1, (this._elapsed - spawnTime) / 80);
			context.globalAlpha = opacity * fadeIn * (1 - easeOutCubic(Math.min(1, dissipation / fadeDuration)));
			const stretch = 1 + Math.min(1.2, Math.hypot(velocityX, velocityY) / 1500);
			context.setTransform(canvasScale, 0, 0, canvasScale, x * canvasScale, y * canvasScale);
			context.rotate(Math.atan2(velocityY, velocityX));
			context.scale(stretch, 1 / Math.sqrt(stretch));
			const gradient = context.createRadialGradient(0, 0, 0, 0, 0, radius);
			for (const [place, alpha] of [
				[0, 0.8],
				[0.35, 0.5],
				[0.7, 0.18],
				[1, 0],
			] as const) {
				gradient.addColorStop(place, withAlpha(color, alpha));
			}
			context.fillStyle = gradient;
			context.fillRect(-radius, -radius, 2 * radius, 2 * radius);
		}
	}
}

let hasPlayed = false;

/** Once in a page, and never for those who want little movement. */
export function playAssistantSmokeEffectOnce(getPanelLeft: () => number, panelAnimationDuration: number): void {
	if (!hasPlayed && !matchMedia("(prefers-reduced-motion: reduce)").matches) {
		new AssistantSmokeEffect(getPanelLeft, panelAnimationDuration);
	}
	hasPlayed = true;
}
