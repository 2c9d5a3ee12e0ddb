import type { Engine } from "korvale";

const notices = new WeakMap<Engine, CanvasNotice>();

/** Lies over a game's canvas, wherever that is in the page: how far the scene has loaded, or why the game doesn't go on. */
export class CanvasNotice {
	private readonly _box: HTMLElement;
	private readonly _placing: ResizeObserver;

	private constructor(private readonly _canvas: HTMLElement) {
		const box = _canvas.ownerDocument.createElement("div");
		this._box = box;
		box.style.cssText =
			"position: absolute; display: grid; place-items: center; pointer-events: none; color: black; font: 16px/1.5 sans-serif";
		this._placing = new ResizeObserver(() => {
			const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = _canvas;
			Object.assign(box.style, { left: `${offsetLeft}px`, top: `${offsetTop}px`, width: `${offsetWidth}px`, height: `${offsetHeight}px` });
		});
	}

	/** Null without a page. */
	static of(engine: Engine): CanvasNotice | null {
		const canvas = engine.inputElement;
		let notice = notices.get(engine) ?? null;
		if (!notice && canvas) {
			notice = new CanvasNotice(canvas);
			notices.set(engine, notice);
			engine.onDisposeObservable.addOnce(() => {
				notice!.remove();
				notices.delete(engine); // a file that fails later has nothing to say
			});
		}
		return notice;
	}

	showProgress(fraction: number): void {
		const bar = this._box.querySelector("progress") ?? this._show("progress");
		bar.ariaLabel = "Loading";
		bar.value = fraction;
	}

	showError(text: string): void {
		const alert = this._show("p");
		alert.role = "alert";
		Object.assign(alert.style, { maxHeight: "100%", overflow: "auto", background: "white", pointerEvents: "auto" });
		// biome-ignore lint/performance/useDomNodeTextContent: it keeps the lines apart
		alert.innerText = text;
	}

	private _show<Name extends "p" | "progress">(name: Name): HTMLElementTagNameMap[Name] {
		const element = this._box.ownerDocument.createElement(name);
		element.style.width = "70%";
		this._box.replaceChildren(element);
		this._canvas.after(this._box);
		this._placing.observe(this._canvas);
		return element;
	}

	remove(): void {
		this._placing.disconnect();
		this._box.replaceChildren();
		// Frameworks that take the canvas away may be about to put the next page in front of what follows it.
		queueMicrotask(() => this._box.childElementCount === 0 && this._box.remove());
	}
}
