import {
	CameraGizmo,
	type Gizmo,
	GizmoCoordinatesMode,
	type Node,
	PositionGizmo,
	RotationGizmo,
	ScaleGizmo,
	type Scene,
	type Sprite,
	Tools,
	UtilityLayer,
} from "korvale";
import { isDisposed } from "../../../../tools/disposed.ts";
import { isAbstractMesh, isAnyTransformNode, isNode } from "../../../../tools/guards/nodes.ts";
import { isAnyParticleSystem } from "../../../../tools/guards/particles.ts";
import { isSprite } from "../../../../tools/guards/sprites.ts";
import { inParentSpace } from "../../../../tools/node/parent-space.ts";
import { onGizmoNodeChangedObservable } from "../../../../tools/observables.ts";
import { isLinked, listShown } from "../../../../tools/scene/contents.ts";
import { defaultGizmoSnapPreferences, type GizmoSnapPreferences } from "../../../../tools/scene/gizmo.ts";
import { registerUndoRedo } from "../../../../tools/undoredo.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { selectObject } from "../../../edits/select-object.ts";
import { isHeld } from "../../../edits/uppermost.ts";
import { type Dragged, type DraggedProperty, readValue, TransformDrag, writeValue } from "./drag.ts";
import { Magnetism } from "./magnetism/magnetism.ts";
import { SpriteStandIn } from "./sprite-stand-in.ts";

/**
 * Apart from "none", these are also the names of the dragged properties, on which the cast in
 * setGizmoType relies.
 */
export type GizmoType = "position" | "rotation" | "scaling" | "none";

/** The gizmo of the selected object: shows one kind at a time, and records one undo step for each drag. */
export class EditorPreviewGizmo {
	/** Drawn over the scene; play mode switches its picking off. */
	readonly _gizmosLayer: UtilityLayer;

	private readonly _magnetism: Magnetism;
	private readonly _standIn: SpriteStandIn;
	private _gizmo: Gizmo | null = null;
	private _type: GizmoType = "none";
	/**
	 * Apart from _gizmo, as it stays when the kind of gizmo changes or is "none".
	 */
	private _cameraGizmo: CameraGizmo | null = null;
	private _attachedNode: Node | null = null;
	private _coordinatesMode: number = GizmoCoordinatesMode.Local;
	/**
	 * A copy, so that the shared defaults can't be changed through it.
	 */
	private _snapPreferences: GizmoSnapPreferences = { ...defaultGizmoSnapPreferences };

	constructor(
		private readonly _scene: Scene,
		private readonly _editor: EditorWindow,
	) {
		this._gizmosLayer = new UtilityLayer(_scene);
		this._gizmosLayer.utilityLayerScene.postProcessesEnabled = false;
		this._magnetism = new Magnetism(this._gizmosLayer);
		this._standIn = new SpriteStandIn(this._gizmosLayer);
	}

	get currentGizmo(): Gizmo | null {
		return this._gizmo;
	}

	/** The node that represents an attached sprite. */
	get attachedNode(): Node | null {
		return this._attachedNode;
	}

	get attachedSprite(): Sprite | null {
		return this._standIn.sprite;
	}

	/** What the user has attached. */
	get attachedObject(): Dragged | null {
		return this.attachedSprite ?? this._attachedNode;
	}

	/**
	 * The new gizmo has no node and no listeners yet, so both are set up again here, and the
	 * object passes the checks for locked or disposed nodes once more.
	 */
	setGizmoType(type: GizmoType): void {
		this._gizmo?.dispose();
		this._type = type;
		this._gizmo = this._createGizmo(type);
		if (this._gizmo) {
			this._gizmo.scaleRatio = 2;
			this._gizmo.coordinatesMode = this._coordinatesMode;
			this._recordDrags(this._gizmo, type as DraggedProperty);
		}
		this._standIn.isFacing = type === "rotation" || type === "scaling";
		this.setAttachedObject(this.attachedObject);
		this._applySnapping();
	}

	getSnapPreferences(): GizmoSnapPreferences {
		return { ...this._snapPreferences };
	}

	/**
	 * Copied on the way in, as on the way out: later changes to the caller's object have no effect
	 * until it is set again.
	 */
	setSnapPreferences(preferences: GizmoSnapPreferences): void {
		this._snapPreferences = { ...preferences };
		this._applySnapping();
	}

	getCoordinateMode(): number {
		return this._coordinatesMode;
	}

	getCoordinatesModeString(): "World" | "Local" {
		return this._coordinatesMode === GizmoCoordinatesMode.World ? "World" : "Local";
	}

	/**
	 * Kept even without a gizmo, for the next one to start with.
	 */
	setCoordinatesMode(mode: number): void {
		this._coordinatesMode = mode;
		if (this._gizmo) {
			this._gizmo.coordinatesMode = mode;
		}
	}

	/** Particle systems are moved by their emitter mesh. Objects that can't be moved, such as locked or disposed nodes, get no gizmo. */
	setAttachedObject(selected: unknown): void {
		const object = isAnyParticleSystem(selected) ? selected.emitter : selected;
		const node = isNode(object) && !object.isDisposed() && !isLinked(object) && !isHeld(object) ? object : null;
		this._standIn.sprite = isSprite(object) ? object : null;
		this._attachedNode = this._standIn.sprite ? this._standIn.node : node;
		this._updateCameraGizmo(node);
		if (this._gizmo) {
			this._gizmo.attachedNode = this._attachedNode;
			this._showHandles(this._gizmo, this._standIn.sprite !== null);
		}
	}

	/** A sprite has no depth, and rotates about the view direction alone. */
	private _showHandles(gizmo: Gizmo, isFlat: boolean) {
		// Set for each attachment in both directions, or a node selected after a sprite would lack
		// handles.
		gizmo.xGizmo.isEnabled = gizmo.yGizmo.isEnabled = !(isFlat && gizmo instanceof RotationGizmo);
		gizmo.zGizmo.isEnabled = !(isFlat && gizmo instanceof ScaleGizmo);
	}

	private _createGizmo(type: GizmoType): Gizmo | null {
		switch (type) {
			case "position":
				return this._createPositionGizmo();
			case "rotation":
				return new RotationGizmo(this._gizmosLayer);
			case "scaling":
				return new ScaleGizmo(this._gizmosLayer);
			default:
				return null;
		}
	}

	private _createPositionGizmo(): PositionGizmo {
		const gizmo = new PositionGizmo(this._gizmosLayer);
		gizmo.planarGizmoEnabled = true;
		// The plane handles stay faint until the pointer is over them, so that they hide less of
		// the object.
		for (const handle of [gizmo.xPlaneGizmo, gizmo.yPlaneGizmo, gizmo.zPlaneGizmo]) {
			handle.coloredMaterial.alpha = 0.3;
			handle.hoverMaterial.alpha = 1;
		}
		return gizmo;
	}

	/** The camera's body and frustum are shown with every kind of gizmo. */
	private _updateCameraGizmo(node: Node | null) {
		const camera = listShown(this._scene, "cameras").find((camera) => camera === node);
		if (camera) {
			// Reused from one camera to the next, and disposed once something else is attached.
			this._cameraGizmo ??= new CameraGizmo(this._gizmosLayer);
			this._cameraGizmo.camera = camera;
			this._cameraGizmo.attachedNode = camera;
		} else {
			this._cameraGizmo?.dispose();
			this._cameraGizmo = null;
		}
	}

	/**
	 * The variables here belong to this gizmo and live through one drag at a time. A new gizmo
	 * gets its own set, so no listener has to be removed from the old one.
	 */
	private _recordDrags(gizmo: Gizmo, property: DraggedProperty) {
		let drag: TransformDrag | null = null;
		let isShiftHeld = false;
		let stopListening = new AbortController();
		gizmo.onDragStartObservable.add(() => {
			const object = this.attachedObject;
			// The object is held from the start, so a selection that changes during the drag
			// doesn't redirect its undo step.
			drag = object && new TransformDrag(object, property);
			this._standIn.isHeld = true;
			this._magnetism.reset();
			// An aborted controller can't be used again, so each drag needs a new one.
			stopListening = new AbortController();
			// Shift is read from pointer moves: pressing or releasing it takes effect with the
			// next move.
			const readShift = ({ shiftKey }: PointerEvent) => {
				isShiftHeld = shiftKey;
			};
			// The window gets the event before the handle does.
			window.addEventListener("pointermove", readShift, { capture: true, signal: stopListening.signal });
		});
		gizmo.onDragObservable.add(() => {
			const object = drag?.object;
			if (isSprite(object)) {
				writeValue(object, property, readValue(this._standIn.node, property)!); // it has all three
			} else if (isShiftHeld && !gizmo.wasCancelled && property === "position" && (isAbstractMesh(object) || isAnyTransformNode(object))) {
				this._magnetism.apply(object);
			} else {
				// Forgets the unsnapped position. When Shift is pressed again, snapping starts
				// from where the object is then.
				this._magnetism.reset();
			}
		});
		gizmo.onDragEndObservable.add(() => {
			// Cancelling writes the starting value back and gives no change.
			const change = gizmo.wasCancelled ? drag?.cancel() : drag?.finish();
			// Read before the drag is cleared. After a cancelled drag it is null, and so no step,
			// selection or notification follows.
			const object = gizmo.wasCancelled ? null : drag?.object;
			drag = null;
			this._standIn.isHeld = false;
			isShiftHeld = false;
			stopListening.abort();
			this._magnetism.reset();
			if (!object) {
				return;
			}
			// The next key applies to the object that was just moved.
			const select = () =>
				!isDisposed(object) && selectObject(this._editor, object, { add: this._editor.layout.graph.isNodeSelected(object) });
			// A drag that changed nothing adds no undo step, but still selects the object and
			// notifies.
			if (change) {
				// Taken once at the end of the drag, so that undo and redo share the same parent
				// space.
				const inPlace = inParentSpace(object, property);
				// It is done already: while a cinematic shows a frame, doing it again would give the scene that frame's other values, too.
				registerUndoRedo({
					objects: [object],
					undo: () => inPlace(() => writeValue(object, property, change.before)),
					redo: () => inPlace(() => writeValue(object, property, change.after)),
					action: select,
				});
			}
			select();
			onGizmoNodeChangedObservable.notify(object);
		});
	}

	/**
	 * Has to run after a change of kind as well as of preferences, since the distance is stored in
	 * the gizmo.
	 */
	private _applySnapping() {
		const gizmo = this._gizmo;
		const snap = this._snapPreferences;
		if (!gizmo) {
			return;
		}
		const distances: Record<string, number> = {
			position: snap.translationEnabled ? snap.translationStep : 0,
			rotation: snap.rotationEnabled ? Tools.ToRadians(snap.rotationStepDegrees) : 0,
			scaling: snap.scaleEnabled ? snap.scaleStep : 0,
		};
		// 0 means no snapping, which also covers negative steps. A rotation step of 90 degrees
		// becomes about 1.571, as the gizmo counts in radians.
		gizmo.snapDistance = Math.max(0, distances[this._type] ?? 0);
		if (gizmo instanceof ScaleGizmo) {
			gizmo.incrementalSnap = true;
		}
	}
}
