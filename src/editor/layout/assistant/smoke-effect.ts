import { dissipationDuration, easeOutCubic, Smoke } from "./smoke.ts";

/** The smoke is soft, so it is drawn small, then blurred and stretched. */
const canvasScale = 0.5;
const backdropWidth = 360;
/** The point of the blurring band that lies on the smoke. */
const backdropCentre = 0.3;

/** From the middle of a puff to its rim. */
const softness = [
	[0, 0.8],
	[0.35, 0.5],
	[0.7, 0.18],
	[1, 0],
] as const;

/** "#rrggbb" → "#rrggbbaa" */
const withAlpha = (color: string, alpha: number): string =>
	color +
	Math.round(alpha * 255)
		.toString(16)
		.padStart(2, "0");

/** Covers the whole window without taking pointer events. It ends by itself and removes everything that it has created. */
class AssistantSmokeEffect {
	private readonly _isDark = document.documentElement.classList.contains("dark");
	private readonly _smoke: Smoke;
	private readonly _overlay = document.createElement("div");
	private readonly _band = document.createElement("div");
	private readonly _canvas = document.createElement("canvas");
	private readonly _context = this._canvas.getContext("2d")!; // every page can draw
	private _start: number | null = null;

	constructor(getPanelLeft: () => number, slideDuration: number) {
		this._smoke = new Smoke(innerWidth, innerHeight, this._isDark ? 0.4 : 0.26, slideDuration, getPanelLeft);
		// No opacity, filter or mask here: the band would blur only what lies within.
		this._overlay.style.cssText = "position:fixed;inset:0;z-index:9999;overflow:hidden;pointer-events:none";
		this._overlay.dataset["testid"] = "assistant-smoke";
		const mask = "linear-gradient(to right, transparent, black 30%, black 55%, transparent)";
		this._band.style.cssText = `position:absolute;inset:0 auto 0 0;width:${backdropWidth}px;backdrop-filter:blur(8px);mask-image:${mask};transform-origin:${backdropCentre * 100}% 50%;transform:translateX(${innerWidth}px)`;
		this._canvas.width = Math.ceil(innerWidth * canvasScale);
		this._canvas.height = Math.ceil(innerHeight * canvasScale);
		this._canvas.style.cssText = `position:absolute;inset:0;width:100%;height:100%;filter:blur(10px);mix-blend-mode:${this._isDark ? "screen" : "normal"}`;
		this._overlay.append(this._band, this._canvas);
		document.body.append(this._overlay);
		requestAnimationFrame(this._update);
	}

	private readonly _update = (time: number) => {
		this._start ??= time;
		if (this._smoke.move(time - this._start)) {
			this._draw();
			requestAnimationFrame(this._update);
		} else {
			this._overlay.remove();
			// Frees the pixels now, and not when the canvas is garbage-collected.
			this._canvas.width = this._canvas.height = 0;
		}
	};

	private _draw() {
		const { centre, dissipation, puffs } = this._smoke;
		const progress = easeOutCubic(Math.min(1, dissipation / (dissipationDuration * 0.8)));
		this._band.style.opacity = String(1 - progress);
		this._band.style.transform = `translateX(${centre - backdropCentre * backdropWidth}px) scaleX(${1 + 0.6 * progress})`;
		const context = this._context;
		context.resetTransform();
		context.globalCompositeOperation = "source-over";
		context.clearRect(0, 0, this._canvas.width, this._canvas.height);
		context.globalCompositeOperation = this._isDark ? "screen" : "source-over";
		for (const puff of puffs) {
			const { x, y, radius, color, velocityX, velocityY } = puff;
			context.globalAlpha = this._smoke.getAlpha(puff);
			const stretch = 1 + Math.min(1.2, Math.hypot(velocityX, velocityY) / 1500);
			context.setTransform(canvasScale, 0, 0, canvasScale, x * canvasScale, y * canvasScale);
			context.rotate(Math.atan2(velocityY, velocityX));
			context.scale(stretch, 1 / Math.sqrt(stretch));
			const gradient = context.createRadialGradient(0, 0, 0, 0, 0, radius);
			for (const [offset, alpha] of softness) {
				gradient.addColorStop(offset, withAlpha(color, alpha));
			}
			context.fillStyle = gradient;
			context.fillRect(-radius, -radius, 2 * radius, 2 * radius);
		}
	}
}

let hasPlayed = false;

/** Shown once in a page, and never to users who prefer reduced motion. */
export function playAssistantSmokeEffectOnce(getPanelLeft: () => number, panelAnimationDuration: number): void {
	if (!hasPlayed && !matchMedia("(prefers-reduced-motion: reduce)").matches) {
		new AssistantSmokeEffect(getPanelLeft, panelAnimationDuration);
	}
	hasPlayed = true;
}
