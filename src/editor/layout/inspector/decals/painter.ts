import { type AbstractMesh, type Material, type Mesh, PreparePicking, Vector3 } from "korvale";
import { isClick } from "korvale/click";
import { followPath } from "../../../../project/moves/follow-in-window.ts";
import { isGameRunning } from "../../../../tools/activity.ts";
import { onAssetsMovedObservable } from "../../../../tools/asset-broadcasts.ts";
import { isCollisionInstancedMesh, isCollisionMesh } from "../../../../tools/guards/nodes.ts";
import { createDecalMesh, defaultDecalSize, isDecal } from "../../../../tools/mesh/decal.ts";
import { setNodeSerializable, setNodeVisibleInGraph } from "../../../../tools/node/metadata.ts";
import { listShown } from "../../../../tools/scene/contents.ts";
import { isOverlay } from "../../../../tools/scene/overlay.ts";
import { registerUndoRedo } from "../../../../tools/undoredo.ts";
import { applyDecalMaterial, keepDecal } from "../../../edits/decal.ts";
import { takeOutNodes } from "../../../edits/scene-order.ts";
import type { Editor } from "../../../main.tsx";

/** The settings for new decals. They are kept until the window closes. */
export const decalsConfiguration = { angle: 0, size: Vector3.One().scale(defaultDecalSize), materialPath: "" };

onAssetsMovedObservable.add((news) => {
	decalsConfiguration.materialPath = followPath(decalsConfiguration.materialPath, news);
});

interface Spot {
	mesh: AbstractMesh;
	point: Vector3;
	normal: Vector3 | null;
}

/** The last position of the decal, which is kept when the painter is recreated. */
let lastSpot: Spot | null = null;

/** While the painting key is held, a decal follows the pointer in the viewport; a click places it. */
export class DecalPainter {
	material: Material | null = null;

	private readonly _listening = new AbortController();
	private readonly _freePointer: () => void;
	/** The decal that follows the pointer. */
	private _decal: Mesh | null = null;
	private _isHeld = false;
	private _press: PointerEvent | null = null;

	constructor(private readonly _editor: Editor) {
		const { preview } = _editor.layout;
		this._freePointer = preview.claimPointer();
		const { signal } = this._listening;
		const { canvas } = preview;
		canvas?.addEventListener("pointermove", (event) => this._follow(event), { signal });
		canvas?.addEventListener("pointerup", (event) => this._release(event), { signal });
		canvas?.addEventListener(
			"pointerdown",
			(event) => {
				this._press = event;
			},
			{ signal },
		);
		window.addEventListener("keydown", (event) => this._readKeys(event), { signal });
		window.addEventListener("keyup", (event) => this._readKeys(event), { signal });
		// Keys released in another window are never heard of here.
		window.addEventListener("blur", () => this._setHeld(false), { signal });
	}

	/** Updates the decal after a change of the settings. It goes with the release of the key: it would hide that an undo has removed one. */
	refresh(): void {
		this._decal?.dispose();
		this._decal = null;
		const spot = this._spot;
		if (!this._isHeld || !this.material || !spot) {
			return;
		}
		const { angle, size } = decalsConfiguration;
		const decal = createDecalMesh(spot.mesh, { angle, size, position: spot.point, normal: spot.normal });
		// It isn't part of the scene yet, so saves and the scene tree must ignore it.
		setNodeSerializable(decal, false);
		setNodeVisibleInGraph(decal, false);
		applyDecalMaterial(decal, this.material);
		this._decal = decal;
	}

	end(): void {
		this._listening.abort();
		this._freePointer();
		this._decal?.dispose();
		this._decal = null;
	}

	private get _spot(): Spot | null {
		const isThere = lastSpot && !lastSpot.mesh.isDisposed() && lastSpot.mesh.getScene() === this._editor.layout.preview.scene;
		return isThere ? lastSpot : null;
	}

	private _readKeys({ ctrlKey, metaKey }: KeyboardEvent) {
		this._setHeld(ctrlKey || metaKey);
	}

	private _setHeld(isHeld: boolean) {
		if (isHeld !== this._isHeld) {
			this._isHeld = isHeld;
			this.refresh();
		}
	}

	private _follow({ ctrlKey, metaKey }: Pick<PointerEvent, "ctrlKey" | "metaKey">) {
		this._isHeld = ctrlKey || metaKey;
		const { scene } = this._editor.layout.preview;
		if (!scene || !this._isHeld || !this.material) {
			return;
		}
		this._decal?.dispose();
		this._decal = null;
		const waiting = PreparePicking(listShown(scene, "meshes"));
		if (waiting) {
			// A mesh of millions of triangles takes a moment; the page goes on meanwhile.
			void waiting.then(() => !this._listening.signal.aborted && this._isHeld && this._follow({ ctrlKey, metaKey }));
			return;
		}
		const canHold = (mesh: AbstractMesh) =>
			// The main mesh stands for its levels of detail, most of which aren't seen.
			!(mesh as Mesh)._masterMesh &&
			mesh.isVisible &&
			mesh.isEnabled() &&
			!isDecal(mesh) &&
			!isCollisionMesh(mesh) &&
			!isCollisionInstancedMesh(mesh) &&
			!isOverlay(mesh);
		const hit = scene.pick(scene.pointerX, scene.pointerY, canHold);
		if (hit.pickedMesh && hit.pickedPoint) {
			lastSpot = { mesh: hit.pickedMesh, point: hit.pickedPoint.clone(), normal: hit.getNormal(true, true) };
			this.refresh();
		}
	}

	private _release(event: PointerEvent) {
		// A drag has rotated the camera.
		if (event.button !== 0 || !this._press || !isClick(this._press, event) || isGameRunning()) {
			return;
		}
		this._follow(event);
		if (this._isHeld && this._decal && this._spot) {
			this._place(this._decal, this._spot);
			this._decal = null;
		}
	}

	private _place(decal: Mesh, { mesh, point, normal }: Spot) {
		const { _editor: editor } = this;
		const { angle, size } = decalsConfiguration;
		keepDecal(decal, mesh, { angle, size, position: point, normal });
		decal.name = decal.material?.name ?? decal.name;
		let putBack: (() => void) | null = null;
		registerUndoRedo({
			objects: [decal],
			redo: () => {
				putBack?.();
				putBack = null;
			},
			undo: () => {
				putBack = takeOutNodes(editor, [decal]);
			},
			onLost: () => putBack && decal.dispose(),
		});
		editor.layout.graph.setSelectedNode(decal);
		editor.layout.inspector.setEditedObject(decal);
	}
}
