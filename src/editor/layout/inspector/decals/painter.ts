import { type AbstractMesh, type Material, type Mesh, PreparePicking, Vector3 } from "korvale";
import { isGameRunning } from "../../../../tools/activity.ts";
import { isCollisionInstancedMesh, isCollisionMesh } from "../../../../tools/guards/nodes.ts";
import { createDecalMesh, defaultDecalSize, isDecal } from "../../../../tools/mesh/decal.ts";
import { setNodeSerializable, setNodeVisibleInGraph } from "../../../../tools/node/metadata.ts";
import { listShown } from "../../../../tools/scene/contents.ts";
import { isOverlay } from "../../../../tools/scene/overlay.ts";
import { registerUndoRedo } from "../../../../tools/undoredo.ts";
import { applyDecalMaterial, keepDecal } from "../../../edits/decal.ts";
import { takeOutNodes } from "../../../edits/scene-order.ts";
import type { Editor } from "../../../main.tsx";

/** How decals are painted. Kept as long as the window lives. */
export const decalsConfiguration = { angle: 0, size: Vector3.One().scale(defaultDecalSize), materialPath: "" };

/** Moved farther than this between press and release, in pixels, the pointer steered the camera. */
const clickTolerance = 2;

interface Spot {
	mesh: AbstractMesh;
	point: Vector3;
	normal: Vector3 | null;
}

/** Where a decal was shown last. It survives the painter. */
let lastSpot: Spot | null = null;

/** While the painting key is held, a decal follows the pointer in the viewport; a click leaves it there. */
export class DecalPainter {
	material: Material | null = null;

	private readonly listening = new AbortController();
	private readonly freePointer: () => void;
	/** The one that follows the pointer. */
	private decal: Mesh | null = null;
	private isHeld = false;
	private pressedAt = { x: 0, y: 0 };

	constructor(private readonly editor: Editor) {
		const { preview } = editor.layout;
		this.freePointer = preview.claimPointer();
		const { signal } = this.listening;
		const { canvas } = preview;
		canvas?.addEventListener("pointermove", (event) => this.follow(event), { signal });
		canvas?.addEventListener("pointerup", (event) => this.release(event), { signal });
		canvas?.addEventListener(
			"pointerdown",
			({ clientX, clientY }) => {
				this.pressedAt = { x: clientX, y: clientY };
			},
			{ signal },
		);
		window.addEventListener("keydown", (event) => this.readKeys(event), { signal });
		window.addEventListener("keyup", (event) => this.readKeys(event), { signal });
		// Keys released in another window are never heard of here.
		window.addEventListener("blur", () => this.setHeld(false), { signal });
	}

	/** Shows the decal as the settings are now. */
	refresh(): void {
		const spot = this.spot;
		if (!this.isHeld || !this.material || !spot) {
			return;
		}
		this.decal?.dispose();
		const { angle, size } = decalsConfiguration;
		const decal = createDecalMesh(spot.mesh, { angle, size, position: spot.point, normal: spot.normal });
		// Neither a save nor the tree may take it for a part of the scene.
		setNodeSerializable(decal, false);
		setNodeVisibleInGraph(decal, false);
		applyDecalMaterial(decal, this.material);
		this.decal = decal;
	}

	end(): void {
		this.listening.abort();
		this.freePointer();
		this.decal?.dispose();
		this.decal = null;
	}

	private get spot(): Spot | null {
		const isThere = lastSpot && !lastSpot.mesh.isDisposed() && lastSpot.mesh.getScene() === this.editor.layout.preview.scene;
		return isThere ? lastSpot : null;
	}

	private readKeys({ ctrlKey, metaKey }: KeyboardEvent) {
		this.setHeld(ctrlKey || metaKey);
	}

	private setHeld(isHeld: boolean) {
		if (isHeld !== this.isHeld) {
			this.isHeld = isHeld;
			this.refresh();
		}
	}

	private follow({ ctrlKey, metaKey }: Pick<PointerEvent, "ctrlKey" | "metaKey">) {
		this.isHeld = ctrlKey || metaKey;
		const { scene } = this.editor.layout.preview;
		if (!scene || !this.isHeld || !this.material) {
			return;
		}
		this.decal?.dispose();
		this.decal = null;
		const waiting = PreparePicking(listShown(scene, "meshes"));
		if (waiting) {
			// A mesh of millions of triangles takes a moment; the page goes on meanwhile.
			void waiting.then(() => !this.listening.signal.aborted && this.isHeld && this.follow({ ctrlKey, metaKey }));
			return;
		}
		const canHold = (mesh: AbstractMesh) =>
			mesh.isVisible && mesh.isEnabled() && !isDecal(mesh) && !isCollisionMesh(mesh) && !isCollisionInstancedMesh(mesh) && !isOverlay(mesh);
		const hit = scene.pick(scene.pointerX, scene.pointerY, canHold);
		if (hit.pickedMesh && hit.pickedPoint) {
			lastSpot = { mesh: hit.pickedMesh, point: hit.pickedPoint.clone(), normal: hit.getNormal(true, true) };
			this.refresh();
		}
	}

	private release(event: PointerEvent) {
		const distance = Math.hypot(event.clientX - this.pressedAt.x, event.clientY - this.pressedAt.y);
		if (event.button !== 0 || distance > clickTolerance || isGameRunning()) {
			return;
		}
		this.follow(event);
		if (this.isHeld && this.decal && this.spot) {
			this.place(this.decal, this.spot);
			this.decal = null;
		}
	}

	private place(decal: Mesh, { mesh, point, normal }: Spot) {
		const { editor } = this;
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
