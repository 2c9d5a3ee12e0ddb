// The effects of the edited scene's cameras. Each effect stays on its camera, whichever one the viewport uses: the engine draws
// only those of the camera that is being drawn. So each value exists once, and undo finds the effect that it belongs to. New
// effects are added in the runtime package. Only effects that panels or plug-ins access directly have a file here.

import type { Camera, CameraEffect, PlainRecord, Scene, Texture } from "korvale";
import { applyEffectRecord, type EffectKind, findEffect, parseEffect, serializeEffect, shareEffects } from "korvale-editor-tools";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { reportMissingImage } from "../failed-assets.ts";
import { getProjectAssetsRootUrl } from "../project-root.ts";
import { getInspectorPropertyValue } from "../property.ts";

let edited: Scene | null = null;

/** From now on, functions without a camera refer to this scene's active one. */
export function editEffectsOf(scene: Scene | null): void {
	edited = scene;
	shareEditedEffects();
}

export const getEffectsCamera = (): Camera | null => (edited && !edited.isDisposed ? edited.activeCamera : null);

/** Makes cinematics and plug-ins find this camera's effects in the runtime package, instead of a game's. */
export function shareEditedEffects(): void {
	shareEffects(getEffectsCamera()?.postProcesses ?? []);
}

/**
 * What a camera's entry in the scene's file says of one effect: a record, null while it is off, nothing as long as the
 * camera was never looked through. A record written here builds the effect at once.
 */
class CameraConfigurations<E extends CameraEffect> extends Map<Camera, PlainRecord | null> {
	constructor(private readonly kind: EffectKind<E>) {
		super();
	}

	override get(camera: Camera): PlainRecord | null | undefined {
		const effect = findEffect(this.kind, camera);
		return effect ? serializeEffect(this.kind, effect) : super.get(camera);
	}

	override set(camera: Camera, record: PlainRecord | null): this {
		// An effect that can't be built is left alone until the user switches it.
		this._keep(camera, record);
		findEffect(this.kind, camera)?.dispose();
		if (record) {
			const effect = parseEffect(this.kind, camera.getScene(), camera, record, getProjectAssetsRootUrl());
			super.set(camera, null);
			for (const { key, property = key } of this.kind.fields.filter(({ isTexture, key }) => isTexture && record[key])) {
				reportMissingImage(getInspectorPropertyValue(effect, property) as Texture | null, camera); // of a texture's record
			}
		}
		return this;
	}

	override has(camera: Camera): boolean {
		return this.get(camera) !== undefined;
	}

	/** The effect was switched, or its camera looked through. */
	touch(camera: Camera): void {
		this._keep(camera, null);
	}

	private _keep(camera: Camera, record: PlainRecord | null): void {
		if (!super.has(camera)) {
			// A removed camera may come back after an undo, so its record is kept until the scene is closed. Then it would only
			// keep the scene in memory.
			camera.getScene().onDisposeObservable.addOnce(() => this.delete(camera));
		}
		super.set(camera, record);
	}
}

/** One effect of one camera, whether it exists or not. */
export interface EffectSlot<E extends CameraEffect> {
	/** Whose effect it is: the camera's, or the scene's as a whole. */
	readonly owner: object;
	effect: E | null;
	/** A new one on this camera, with the values of a record, or with its first ones. */
	make(record?: PlainRecord): E;
	serialize(effect: E): PlainRecord;
}

/** The editor's access to one effect. Everything but `configurations` refers to the viewport's active camera. */
class EditedEffect<E extends CameraEffect> {
	readonly configurations: CameraConfigurations<E>;

	constructor(readonly kind: EffectKind<E>) {
		this.configurations = new CameraConfigurations(kind);
	}

	readonly get = (): E | null => findEffect(this.kind, getEffectsCamera());

	readonly dispose = (_editor?: EditorWindow): void => {
		const effect = this.get();
		if (effect) {
			effect.dispose();
			this.configurations.touch(getEffectsCamera()!); // it has the effect
		}
	};

	/** New, with its first values. One that is there already must be disposed before. */
	readonly create = (editor: EditorWindow): E => this._make(editor, null);

	readonly serialize = (): PlainRecord | null => {
		const effect = this.get();
		return effect && serializeEffect(this.kind, effect);
	};

	/** Gives the effect the values of a record; there is one afterwards. */
	readonly parse = (editor: EditorWindow, record: PlainRecord): E => {
		const effect = this.get() ?? this._make(editor, record);
		applyEffectRecord(this.kind, effect, record, getProjectAssetsRootUrl());
		return effect;
	};

	/** For edits that must affect this camera, even if another one is active by then. */
	slotOf(camera: Camera): EffectSlot<E> {
		const { kind, configurations } = this;
		return {
			owner: camera,
			get effect() {
				return findEffect(kind, camera);
			},
			set effect(next) {
				const previous = findEffect(kind, camera);
				if (previous && previous !== next) {
					camera.detachPostProcess(previous);
				}
				if (next) {
					camera.attachPostProcess(next);
				}
				configurations.touch(camera);
			},
			make: (record) =>
				record
					? parseEffect(kind, camera.getScene(), camera, record, getProjectAssetsRootUrl())
					: kind.make(camera.getScene(), camera, null),
			serialize: (effect) => serializeEffect(kind, effect),
		};
	}

	private _make({ layout: { preview } }: EditorWindow, record: PlainRecord | null): E {
		const camera = preview.scene?.activeCamera;
		if (!camera) {
			throw new Error(`There is no camera for the effect ${this.kind.className}.`);
		}
		this.configurations.touch(camera);
		return this.kind.make(camera.getScene(), camera, record);
	}
}

export type { EditedEffect };

const editedEffects = new Map<object, unknown>();

/** Each kind has one, created on first use. */
export function editedEffectOf<E extends CameraEffect>(kind: EffectKind<E>): EditedEffect<E> {
	const edited = (editedEffects.get(kind) as EditedEffect<E> | undefined) ?? new EditedEffect(kind); // stored under its own kind
	editedEffects.set(kind, edited);
	return edited;
}
