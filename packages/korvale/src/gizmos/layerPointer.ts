import { isClick, isStill } from "../misc/isClick.ts";
import type { Ray } from "../picking/index.ts";
import { createPickingRay } from "../picking/pickingRay.ts";
import { readPointerPosition } from "../scene/scenePointer.ts";
import type { Handle } from "./handle.ts";
import type { UtilityLayer } from "./utilityLayer.ts";

/** What a press on a handle starts. It lasts until the pointer is released, or Escape cancels it. */
export interface HandleGesture {
	move(ray: Ray): void;
	finish(): void;
	cancel(): void;
}

interface Press {
	event: PointerEvent;
	ray: Ray;
	handle: Handle;
	/** Starts with the first movement. If it was a click after all, it is cancelled. */
	gesture: HandleGesture | null;
}

/**
 * Passes pointer events to the handles of a layer. Listens on the window in the capture phase, so that a press on a handle
 * neither rotates the camera nor selects an object behind it.
 */
export class LayerPointer {
	/** All handles that can be grabbed. */
	readonly handles = new Set<Handle>();

	private _element: HTMLElement | null = null;
	private _listening = new AbortController();
	private _press: Press | null = null;
	private _hovered: Handle | null = null;
	/** The last press was on a handle, so the following click must be ignored, too. */
	private _ownsClick = false;
	/** So was the one before. A double click whose first press selects an object, and brings the handles, is for the object. */
	private _ownsDoubleClick = false;

	constructor(private readonly _layer: UtilityLayer) {
		this._follow();
		_layer.originalScene.getEngine().onInputElementChangedObservable.add(this._follow);
	}

	private readonly _follow = (): void => {
		this._stop();
		const element = this._layer.originalScene.getEngine().inputElement;
		this._element = element;
		if (!element) {
			return;
		}
		this._listening = new AbortController();
		const target: EventTarget = element.ownerDocument?.defaultView ?? element;
		const listen = (type: string, react: (event: PointerEvent) => void) => {
			const listener = (event: Event) => {
				if (event.target === element || element.contains?.(event.target as globalThis.Node | null)) {
					react(event as PointerEvent);
				}
			};
			target.addEventListener(type, listener, { capture: true, signal: this._listening.signal });
		};
		listen("pointerdown", (event) => this._down(event));
		listen("pointermove", (event) => this._move(event));
		listen("pointerup", (event) => this._up(event));
		listen("pointercancel", (event) => this._up(event));
		// A dialog or another window has taken the focus, so there will be no release.
		listen("lostpointercapture", (event) => this._up(event));
		listen("pointerleave", () => this._hover(null));
		listen("click", (event) => this._ownsClick && event.stopPropagation());
		listen("dblclick", (event) => this._ownsDoubleClick && event.stopPropagation());
		target.addEventListener("keydown", (event) => this._key(event as KeyboardEvent), { capture: true, signal: this._listening.signal });
	};

	private _stop(): void {
		this._cancel();
		this._listening.abort();
		this._element = null;
	}

	get isDragging(): boolean {
		return this._press?.gesture != null;
	}

	/** The dragged handle, or else the one under the pointer. */
	get activeHandle(): Handle | null {
		return this._press?.handle ?? this._hovered;
	}

	/** Whether a press at this position would drag a handle, for elements above the canvas that must let it through. */
	isHandleAt(event: PointerEvent): boolean {
		return this._element !== null && this._findHandle(this._rayOf(event)) !== null;
	}

	forget(handle: Handle): void {
		this.handles.delete(handle);
		if (this._press?.handle === handle) {
			this._cancel();
		}
		if (this._hovered === handle) {
			this._hovered = null;
		}
	}

	private _rayOf(event: PointerEvent): Ray {
		const { originalScene } = this._layer;
		const { x, y } = readPointerPosition(event, this._element!, originalScene.getEngine());
		return createPickingRay(originalScene, x, y, this._layer.camera);
	}

	private _findHandle(ray: Ray): Handle | null {
		const { camera, pickingEnabled, shouldRender, originalScene } = this._layer;
		if (!camera || !pickingEnabled || !shouldRender || originalScene.isDisposed) {
			return null;
		}
		const graspable = [...this.handles].filter((handle) => handle.isGraspable(camera));
		const found = graspable
			.map((handle) => ({ handle, hit: handle.grip.getTotalVertices() > 0 ? ray.intersectsMesh(handle.grip) : null }))
			.filter(({ hit }) => hit?.hit);
		found.sort((a, b) => b.handle.priority - a.handle.priority || a.hit!.distance - b.hit!.distance);
		return found[0]?.handle ?? null;
	}

	private _down(event: PointerEvent): void {
		const ownedClick = this._ownsClick;
		this._ownsClick = false;
		this._ownsDoubleClick = false;
		if (event.button !== 0 || event.altKey || this._press) {
			return;
		}
		const ray = this._rayOf(event);
		const handle = this._findHandle(ray);
		if (!handle) {
			return;
		}
		event.stopPropagation();
		this._ownsClick = true;
		this._ownsDoubleClick = ownedClick;
		this._hover(handle);
		this._press = { event, ray, handle, gesture: null };
		try {
			this._element?.setPointerCapture?.(event.pointerId);
		} catch {
			// The pointer of a synthetic event can't be captured, but dragging works without it.
		}
	}

	private _move(event: PointerEvent): void {
		const press = this._press;
		if (!press) {
			this._hover(event.buttons === 0 ? this._findHandle(this._rayOf(event)) : null);
			return;
		}
		if (event.pointerId !== press.event.pointerId) {
			return;
		}
		event.stopPropagation();
		if (!press.gesture && !isStill(press.event, event)) {
			press.gesture = press.handle.begin(press.ray);
		}
		press.gesture?.move(this._rayOf(event));
	}

	private _up(event: PointerEvent): void {
		const press = this._press;
		if (!press || event.pointerId !== press.event.pointerId) {
			return;
		}
		event.stopPropagation();
		this._press = null;
		isClick(press.event, event) ? press.gesture?.cancel() : press.gesture?.finish();
		this._hover(null);
	}

	private _key(event: KeyboardEvent): void {
		if (event.key === "Escape" && this._press?.gesture) {
			event.stopPropagation();
			this._cancel();
		}
	}

	private _cancel(): void {
		const press = this._press;
		this._press = null;
		press?.gesture?.cancel();
	}

	private _hover(handle: Handle | null): void {
		if (handle !== this._hovered) {
			this._hovered?.setHovered(false);
			this._hovered = handle;
			handle?.setHovered(true);
		}
	}

	dispose(): void {
		this._layer.originalScene.getEngine().onInputElementChangedObservable.remove(this._follow);
		this._stop();
		this.handles.clear();
	}
}
