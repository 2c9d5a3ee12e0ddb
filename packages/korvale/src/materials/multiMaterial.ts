/*
 * Holds a list of materials that stay independent members of the scene, and is itself kept in a
 * separate list of the scene. Records refer to the materials by id and unique id, in two arrays
 * with matching positions, so the materials must be in the scene before such a record is read.
 * Empty places stay null throughout, as sub-meshes choose by position.
 */
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/scene.ts";
import type { BaseTexture } from "../textures/index.ts";
import { Material } from "./material.ts";

/** Uses a separate material for each sub-mesh: the one at its `materialIndex`. */
export class MultiMaterial extends Material {
	subMaterials: (Material | null)[] = [];

	protected override _joinScene(scene: Scene): void {
		scene.addMultiMaterial(this);
	}

	protected override _leaveScene(scene: Scene): void {
		scene.removeMultiMaterial(this);
	}

	override getClassName(): string {
		return "MultiMaterial";
	}

	override getActiveTextures(): BaseTexture[] {
		// The set drops repeats: two materials that show one texture give it once.
		return [...new Set(this.subMaterials.flatMap((material) => material?.getActiveTextures() ?? []))];
	}

	/** The clone has the same materials. */
	override clone(name: string): MultiMaterial {
		const clone = new MultiMaterial(name, this.getScene());
		// The clone keeps its own name and ids. Without `materials`, reading the record leaves its
		// list empty, so the list has to be copied afterwards, as an array of its own.
		const { id: _id, uniqueId: _uniqueId, name: _name, materials: _materials, ...record } = this.serialize();
		clone._readRecord(record, "");
		clone.subMaterials = this.subMaterials.slice();
		return clone;
	}

	/** The materials are in the scene's list, and saved there. */
	override serialize(): PlainRecord {
		const record = super.serialize();
		record.materials = this.subMaterials.map((material) => material?.id ?? null);
		record.materialsUniqueIds = this.subMaterials.map((material) => material?.uniqueId ?? null);
		return record;
	}

	override _readRecord(record: PlainRecord, rootUrl: string): void {
		super._readRecord(record, rootUrl);
		const scene = this.getScene();
		const uniqueIds: (number | null)[] = record.materialsUniqueIds ?? [];
		this.subMaterials = (record.materials ?? []).map((id: string | null, index: number) => {
			if (id === null) {
				return null;
			}
			const uniqueId = uniqueIds[index] ?? null;
			// The unique id goes first; the id serves where the record has none or no material
			// matches it.
			return (uniqueId === null ? null : scene.getMaterialByUniqueId(uniqueId)) ?? scene.getMaterialById(id);
		});
	}

	static override Parse(record: PlainRecord, scene: Scene, rootUrl?: string): Material | null {
		// The record is spread last, so a `customType` of its own wins over this default.
		return Material.Parse({ customType: "KORVALE.MultiMaterial", ...record }, scene, rootUrl);
	}
}

RegisterClass("KORVALE.MultiMaterial", MultiMaterial);
