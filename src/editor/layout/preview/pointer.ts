import { Color4, type PickingInfo, type Scene, type Sprite } from "korvale";
import { isClick } from "korvale/click";
import { Tween } from "../../../tools/animation/tween.ts";
import { isNodeEditable } from "../../../tools/node/metadata.ts";
import { selectObject } from "../../edits/select-object.ts";
import type { Editor } from "../../main.tsx";
import { getPickedObject, refreshDeformedBounds, ViewportPicker } from "./picking.ts";

/** In seconds. */
const fadingTime = 0.1;

/** Turns pointer events in the viewport into selection and focus. */
export class ViewportPointer {
	/** The picking of the last click; null after any other pointer event. */
	lastPickingInfo: PickingInfo | null = null;

	private readonly _picker = new ViewportPicker();
	/** The last press has already selected the object for the menu. */
	private _isMenuPrepared = false;
	/** Null: the press has done all there is to do. */
	private _press: PointerEvent | null = null;

	constructor(private readonly _editor: Editor) {}

	/** While decals are painted, for instance. */
	private readonly _claims = new Set<object>();

	claim(): () => void {
		const claim = {};
		this._claims.add(claim);
		return () => void this._claims.delete(claim);
	}

	private _hovered: Sprite | null = null;

	/** A sprite under the pointer is grey. */
	private _hover(sprite: Sprite | null): void {
		if (sprite === this._hovered) {
			return;
		}
		const fade = (faded: Sprite, brightness: number) => {
			faded.overrideColor ??= new Color4(1, 1, 1, 1);
			Tween.create(faded, fadingTime, { killAllTweensOfTarget: true, overrideColor: new Color4(brightness, brightness, brightness, 1) });
		};
		if (this._hovered) {
			fade(this._hovered, 1);
		}
		if (sprite) {
			fade(sprite, 0.5);
		}
		this._hovered = sprite;
	}

	move(event: PointerEvent): void {
		this.lastPickingInfo = null;
		const scene = this._scene;
		if (event.buttons === 0) {
			this._hover(scene ? this._picker.pickSprite(scene, scene.pointerX, scene.pointerY) : null);
		}
	}

	press(event: PointerEvent): void {
		this._isMenuPrepared = event.button === 2;
		this.lastPickingInfo = null;
		this._hover(null);
		const scene = this._scene;
		if (!scene) {
			return;
		}
		this._press = event;
		if (event.button === 2) {
			this._prepareContextMenu(scene, event);
		} else if (!event.ctrlKey && !event.metaKey) {
			// The menu may not have opened, if the button was released elsewhere.
			this._editor.layout.preview.resumeCamera();
		}
	}

	/** If another menu was open, the press has only closed that. */
	openMenu(event: MouseEvent): void {
		const scene = this._scene;
		// The menu key has no pointer position. On macOS, a click with Ctrl opens the menu with any button.
		if (!this._isMenuPrepared && scene && (event.button === 2 || event.ctrlKey)) {
			// The pointer's last moves may have been missed, too.
			event.target?.dispatchEvent(new PointerEvent("pointermove", event));
			this._prepareContextMenu(scene, event);
		}
		this._isMenuPrepared = false;
	}

	release(event: PointerEvent): void {
		this.lastPickingInfo = null;
		const scene = this._scene;
		const press = this._press;
		this._press = null;
		// Alt and the middle button steer the camera.
		if (!scene || !press || event.altKey || event.button === 1) {
			return;
		}
		if (isClick(press, event)) {
			this._select(this._pick(scene), event);
		}
	}

	doubleClick(event: MouseEvent): void {
		this.lastPickingInfo = null;
		const { preview } = this._editor.layout;
		const scene = this._scene;
		if (scene && !preview.axis?.isUnderPointer) {
			// Its second click may have selected what is below the decal.
			const info = this._pick(scene, "nearest");
			const picked = info.pickedSprite ?? info.pickedMesh;
			if (picked) {
				preview.focusObject(picked);
				this._select(info, event);
			}
		}
	}

	leave(): void {
		this.lastPickingInfo = null;
		this._hover(null);
	}

	/** The edited scene, if it accepts clicks now. */
	private get _scene(): Scene | undefined {
		const { scene, state } = this._editor.layout.preview;
		return state.pickingEnabled && this._claims.size === 0 ? scene : undefined;
	}

	private _pick(scene: Scene, decal?: "same" | "nearest"): PickingInfo {
		refreshDeformedBounds(scene);
		return this._picker.pick(scene, scene.pointerX, scene.pointerY, decal);
	}

	/** The menu is for the object under the pointer and applies to the selection, so the object is selected first. */
	private _prepareContextMenu(scene: Scene, event: MouseEvent) {
		const info = this._pick(scene, "same");
		const object = getPickedObject(info);
		const isFree = object !== null && isNodeEditable(object);
		this._editor.layout.preview.setState({ rightClickedObject: isFree ? object : undefined });
		if (isFree) {
			this._press = null;
			// The camera must not rotate while the menu is open.
			scene.activeCamera?.inputs.detachElement();
			this._select(info, event);
		}
	}

	private _select(info: PickingInfo, event: MouseEvent) {
		this.lastPickingInfo = info;
		const object = getPickedObject(info);
		if (object) {
			selectObject(this._editor, object, { add: event.shiftKey });
		}
	}
}
