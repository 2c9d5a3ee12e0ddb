import type { AbstractMesh, Material, Mesh, PlainRecord, Scene } from "korvale";
import { ofClass } from "../../tools/guards/class-name.ts";
import { isMultiMaterial } from "../../tools/guards/material.ts";
import { isCollisionMesh, isMesh } from "../../tools/guards/nodes.ts";
import { raiseLightCount } from "../../tools/material/lights.ts";
import { writeUnfadedLook } from "../../tools/mesh/faded-meshes.ts";
import { listOwn, listShownMaterials } from "../../tools/scene/contents.ts";
import { readBaseSizes, writeBaseSizes } from "../../tools/texture/base-size.ts";
import { restoreMissingReferences } from "../files/missing-references.ts";
import { appendEnd, nameParent, toElementText, toFileEnd, toFileText } from "../files/records.ts";
import type { Need, ObjectSaver, SceneFileKind, SceneSaving } from "../files/scene-file-kind.ts";
import { writeBody } from "./body-records.ts";
import { GeometryFiles } from "./geometry-files.ts";
import { loadMeshes } from "./mesh-importer.ts";

/** A mesh's file holds its materials and instances, too. Levels of detail and geometry have files beside it. */
export const meshFiles: SceneFileKind<Mesh> = {
	folders: ["meshes", "lods", "geometries"],
	load: loadMeshes,
	find: findSavedMeshes,
	startSaving: (saving, scene) => new MeshSaver(saving, scene),
};

/** Models may contain line meshes. */
const isLines = ofClass<Mesh>("LineMesh");

/** Meshes with files of their own. Levels of detail go with their masters, instances with their sources. */
function findSavedMeshes(scene: Scene): Mesh[] {
	const isSaved = (mesh: AbstractMesh): mesh is Mesh =>
		(isMesh(mesh) || isLines(mesh) || isCollisionMesh(mesh)) &&
		!mesh._masterMesh &&
		!mesh.reservedDataStore?.hidden &&
		!mesh.metadata?.notVisibleInGraph;
	return listOwn(scene, "meshes").filter(isSaved);
}

class MeshSaver implements ObjectSaver<Mesh> {
	private readonly _geometries: GeometryFiles;
	private readonly _materials: Set<Material>;
	private readonly _materialTexts = new Map<Material, string>();
	private readonly _ends = new Map<Material | null, Uint8Array>();
	private readonly _endsBeforeReloads = new Map<Material | null, Uint8Array>();
	private readonly _endsBeforeEdits = new Map<Material | null, Uint8Array>();
	/** Materials in files that nobody else has changed. */
	private readonly _safe = new Set<Material | null>();

	constructor(
		private readonly _writer: SceneSaving,
		scene: Scene,
	) {
		this._geometries = new GeometryFiles(_writer);
		this._materials = new Set(listShownMaterials(scene));
		this._materials.delete(scene.defaultMaterial);
	}

	async save(master: Mesh): Promise<void> {
		const failure = `Failed to write mesh ${master.name}`;
		const unread = this._writer.files.unreadLevels.get(master) ?? new Map<number, string>();
		const lods: string[] = [];
		// The nearest level has the lowest number.
		for (const [number, { mesh, distanceOrScreenCoverage }] of [...master.getLODLevels()].reverse().entries()) {
			if (mesh) {
				const entry = getLevelEntry(master, number, [...lods, ...unread.values()]);
				lods.push(entry);
				await this._writer.save("lods", entry, failure, (need) => {
					const file = this._createFile(mesh, need);
					return toFileText({ ...file, masterMeshId: master.id, distanceOrScreenCoverage });
				});
			}
		}
		for (const [index, entry] of unread) {
			lods.splice(index, 0, entry);
		}
		const { material } = master;
		if (!isCollisionMesh(master) && this._writer.isStored(`meshes/${master.id}.json`)) {
			this._safe.add(material);
		}
		let text = "";
		const getText = (need: Need) => {
			const file = this._createFile(master, need);
			text = toFileText(lods.length > 0 ? { ...file, lods } : file);
			return isCollisionMesh(master) ? text : appendEnd(text, this._getEnd(master.material));
		};
		await this._writer.save("meshes", `${master.id}.json`, failure, getText, {
			getFormerText: (withEdited) => (isCollisionMesh(master) ? null : appendEnd(text, this._getFormerEnd(master.material, withEdited))),
			join: (others) => (this._isLastCopy(material, others) ? null : this._joinMaterials(others)),
		});
	}

	/** A mesh with all that it needs, in the form of a scene of its own. */
	private _createFile(mesh: Mesh, need: Need): PlainRecord {
		const file: PlainRecord = {
			metadata: null,
			basePoseMatrix: mesh.getPoseMatrix().asArray(),
			geometries: { vertexData: [] },
			meshes: [],
			...this._writer.files.unknownSections.get(mesh),
		};
		if (isCollisionMesh(mesh)) {
			file.isCollisionMesh = true;
			file.collisionMeshType = mesh.type;
		}
		const record = this._createRecord(mesh);
		this._geometries.extract(mesh, record, file, need);
		file.metadata = record.metadata;
		file.meshes.push(record);
		return file;
	}

	private _createRecord(mesh: Mesh): PlainRecord {
		const record = mesh.serialize();
		const isCollider = isCollisionMesh(mesh);
		if (isCollider) {
			// Saved as a plain mesh, which the reader turns back into a collision mesh.
			record.type = "Mesh";
		}
		if (isCollider || !mesh.material || !this._materials.has(mesh.material)) {
			delete record.materialId;
			delete record.materialUniqueId;
		}
		writeUnfadedLook(mesh, record);
		nameParent(mesh, record);
		writeBody(mesh, record);
		const entries = new Map<string, PlainRecord>(record.instances.map((entry: PlainRecord) => [entry.id, entry]));
		for (const instance of mesh.instances) {
			const entry = entries.get(instance.id);
			if (entry) {
				entry.uniqueId = instance.uniqueId;
				entry.billboardMode = instance.billboardMode;
				nameParent(instance, entry);
				writeBody(instance, entry);
				restoreMissingReferences(instance, entry);
			}
		}
		restoreMissingReferences(mesh, record);
		return record;
	}

	/** The materials at the end of a mesh's file. Created once: a material may be part of thousands of files. */
	private _getEnd(material: Material | null): Uint8Array {
		let end = this._ends.get(material);
		if (!end) {
			end = toFileEnd(this._collectMaterials(material, (part) => this._getMaterialText(part)));
			this._ends.set(material, end);
		}
		return end;
	}

	private _getFormerEnd(material: Material | null, withEdited: boolean): Uint8Array {
		const getFormerText = (part: Material) => {
			const former = this._writer.files.assetCopies.get(part.uniqueId);
			return former && (withEdited || this._writer.isAsInAsset(part)) ? toElementText(former) : this._getMaterialText(part);
		};
		const ends = withEdited ? this._endsBeforeEdits : this._endsBeforeReloads;
		const end = ends.get(material) ?? toFileEnd(this._collectMaterials(material, getFormerText));
		ends.set(material, end);
		return end;
	}

	/** Whether others have taken a material off the mesh that was edited here, and no other file would have it. */
	private _isLastCopy(material: Material | null, others: PlainRecord): boolean {
		const { assetCopies, materials } = this._writer.files;
		const worn = new Set([...(others.materials ?? []), ...(others.multiMaterials ?? [])].map(({ uniqueId }: PlainRecord) => uniqueId));
		const isLost = ({ uniqueId }: Material) =>
			!worn.has(uniqueId) &&
			!materials.has(uniqueId) &&
			toFileText(this._writer.assetCopies.get(uniqueId) ?? {}) !== toFileText(assetCopies.get(uniqueId) ?? {});
		const parts = material && isMultiMaterial(material) ? [material, ...material.subMaterials] : [material];
		return !this._safe.has(material) && parts.some((part) => part !== null && isLost(part));
	}

	/** Null also for other parts of a multi-material: the file of others may lack these. */
	private _joinMaterials(others: PlainRecord): PlainRecord | null {
		const { assetCopies, materials } = this._writer.files;
		const joined = { ...others };
		for (const key of ["materials", "multiMaterials"]) {
			for (const [index, theirs] of ((others[key] ?? []) as PlainRecord[]).entries()) {
				const [own, former] = [this._writer.assetCopies, assetCopies].map((copies) => toFileText(copies.get(theirs.uniqueId) ?? theirs));
				if (own === former || own === toFileText(theirs)) {
					continue;
				}
				// What is in a material's own file counts, and that has our version by now.
				if (key === "multiMaterials" || (former !== toFileText(theirs) && !materials.has(theirs.uniqueId))) {
					return null;
				}
				joined[key] = joined[key].with(index, this._writer.assetCopies.get(theirs.uniqueId));
			}
		}
		return joined;
	}

	private _collectMaterials(
		material: Material | null,
		getText: (material: Material) => string,
	): { materials: string[]; multiMaterials: string[] } {
		if (!material || !this._materials.has(material)) {
			return { materials: [], multiMaterials: [] };
		}
		if (!isMultiMaterial(material)) {
			return { materials: [getText(material)], multiMaterials: [] };
		}
		const parts = new Set(material.subMaterials.filter((part) => part !== null && this._materials.has(part)) as Material[]);
		return { materials: [...parts].map(getText), multiMaterials: [getText(material)] };
	}

	private _getMaterialText(material: Material): string {
		let text = this._materialTexts.get(material);
		if (text === undefined) {
			const record = material.serialize();
			raiseLightCount(material, record);
			writeBaseSizes(record, readBaseSizes(material.getActiveTextures()));
			restoreMissingReferences(material, record);
			this._writer.assetCopies.set(material.uniqueId, record);
			text = toElementText(record);
			this._materialTexts.set(material, text);
		}
		return text;
	}
}

/** Skips numbers of levels that could not be read and whose files still exist. */
function getLevelEntry(master: Mesh, number: number, taken: string[]): string {
	const entry = `${master.id}-lod${number}.json`;
	return taken.includes(entry) ? getLevelEntry(master, number + 1, taken) : entry;
}
