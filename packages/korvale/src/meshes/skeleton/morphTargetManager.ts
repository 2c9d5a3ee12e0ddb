/*
 * Keeps an ordered list of morph targets together with a counter that rises when the list changes,
 * so that users can compare versions instead of contents. With a scene, the manager registers
 * itself there on construction and stays registered until `dispose`. `clone` and `Parse` both fill
 * a new manager through `addTarget`, so its version has already risen once per target when they
 * return.
 */
import { CopyRecord, type PlainRecord } from "../../misc/plainRecord.ts";
import { RegisterClass } from "../../misc/registries.ts";
import { NextUniqueId } from "../../misc/uniqueId.ts";
import type { Scene } from "../../scene/index.ts";
import { MorphTarget } from "./morphTarget.ts";

const inner = Symbol("manager");

/** The targets of a mesh, or of several that share them. */
export class MorphTargetManager {
	uniqueId = NextUniqueId();
	metadata: PlainRecord | null = null;
	doNotSerialize = false;
	/** Counts up whenever targets come or go, and with `synchronize`. */
	version = 0;

	[inner]: { scene: Scene | null; targets: MorphTarget[] };

	constructor(scene: Scene | null = null) {
		this[inner] = { scene, targets: [] };
		scene?.addMorphTargetManager(this);
	}

	getClassName(): string {
		return "MorphTargetManager";
	}

	getScene(): Scene | null {
		return this[inner].scene;
	}

	get numTargets(): number {
		return this[inner].targets.length;
	}

	getTarget(index: number): MorphTarget {
		return this[inner].targets[index]!;
	}

	addTarget(target: MorphTarget): void {
		this[inner].targets.push(target);
		this.version++;
	}

	removeTarget(target: MorphTarget): void {
		const index = this[inner].targets.indexOf(target);
		// A target that is not in the list leaves the version alone. One that was added twice
		// loses its first entry only.
		if (index >= 0) {
			this[inner].targets.splice(index, 1);
			this.version++;
		}
	}

	/** Call it after numbers inside the targets' arrays were changed. */
	synchronize(): void {
		this.version++;
		for (const target of this[inner].targets) {
			target.version++;
		}
	}

	clone(): MorphTargetManager {
		// The copy registers with the same scene and keeps the unique id it was born with.
		const clone = new MorphTargetManager(this[inner].scene);
		for (const target of this[inner].targets) {
			clone.addTarget(target.clone());
		}
		clone.metadata = CopyRecord(this.metadata);
		return clone;
	}

	/** `id` is the unique id, by which mesh records name their manager. */
	serialize(withShapes = true): PlainRecord {
		const record: PlainRecord = {
			id: this.uniqueId,
			uniqueId: this.uniqueId,
			targets: this[inner].targets.map((target) => target.serialize(withShapes)),
		};
		if (this.metadata) {
			record.metadata = CopyRecord(this.metadata);
		}
		return record;
	}

	static Parse(record: PlainRecord, scene: Scene): MorphTargetManager {
		const manager = new MorphTargetManager(scene);
		// The recorded id replaces the fresh one, else mesh records that name this manager would
		// no longer match it.
		manager.uniqueId = record.uniqueId ?? record.id ?? manager.uniqueId;
		manager.metadata = CopyRecord(record.metadata ?? null);
		for (const target of record.targets ?? []) {
			manager.addTarget(MorphTarget.Parse(target, scene));
		}
		return manager;
	}

	dispose(): void {
		// Only the scene's entry goes; the targets stay in the list.
		this[inner].scene?.removeMorphTargetManager(this);
	}
}

RegisterClass("KORVALE.MorphTargetManager", MorphTargetManager);
