import type { AbstractMesh, Material, Mesh, PlainRecord, Scene } from "korvale";
import { ofClass } from "../../tools/guards/class-name.ts";
import { isMultiMaterial } from "../../tools/guards/material.ts";
import { isCollisionMesh, isMesh } from "../../tools/guards/nodes.ts";
import { raiseLightCount } from "../../tools/material/lights.ts";
import { writeUnfadedLook } from "../../tools/mesh/faded-meshes.ts";
import { listOwn, listShownMaterials } from "../../tools/scene/contents.ts";
import { readBaseSizes, writeBaseSizes } from "../../tools/texture/base-size.ts";
import { isSame } from "../files/merge/merge.ts";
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
	/** By `uniqueId`. */
	private readonly _materials: ReadonlyMap<unknown, Material>;
	/** As they are written into all files. */
	private readonly _records = new Map<Material, PlainRecord>();
	/** The same without what others have changed. */
	private readonly _ownRecords = new Map<Material, PlainRecord>();
	private readonly _materialTexts = new Map<PlainRecord, string>();
	private readonly _ends = new Map<Material | null, Uint8Array>();
	/** Materials in files that others haven't changed, or have left on their meshes. */
	private readonly _safe: ReadonlySet<Material | null>;

	constructor(
		private readonly _writer: SceneSaving,
		scene: Scene,
	) {
		this._geometries = new GeometryFiles(_writer);
		const materials = listShownMaterials(scene).filter((material) => material !== scene.defaultMaterial);
		this._materials = new Map(materials.map((material) => [material.uniqueId, material]));
		const isWorn = ({ id, material }: Mesh) => {
			const name = `meshes/${id}.json`;
			return _writer.isStored(name) || _writer.getOthers(name)?.meshes?.[0]?.materialUniqueId === material?.uniqueId;
		};
		const wearers = findSavedMeshes(scene).filter((mesh) => !isCollisionMesh(mesh) && isWorn(mesh));
		this._safe = new Set(wearers.map(({ material }) => material));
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
		const getText = (need: Need) => {
			const file = this._createFile(master, need);
			const text = toFileText(lods.length > 0 ? { ...file, lods } : file);
			return isCollisionMesh(master) ? text : appendEnd(text, this._getEnd(master.material));
		};
		await this._writer.save("meshes", `${master.id}.json`, failure, getText, {
			complete: (merged, theirs) => this._addMaterials(master, merged, theirs),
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
		if (isCollider || !mesh.material || !this._materials.has(mesh.material.uniqueId)) {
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
			const { materials, multiMaterials } = collectMaterials(material?.uniqueId, (uniqueId) => this._findRecord(uniqueId));
			const toText = (record: PlainRecord) => this._getMaterialText(record);
			end = toFileEnd({ materials: materials.map(toText), multiMaterials: multiMaterials.map(toText) });
			this._ends.set(material, end);
		}
		return end;
	}

	/** Adds the material of the merged mesh to its file. One that others have assigned comes from their version. */
	private _addMaterials({ material }: Mesh, file: PlainRecord, theirs: PlainRecord) {
		if (file.isCollisionMesh) {
			return { record: file, contested: [] };
		}
		const [mesh]: PlainRecord[] = file.meshes;
		const isContested = material !== null && mesh!.materialUniqueId !== material.uniqueId && this._isLastCopy(material);
		const present = isContested ? { ...mesh, materialId: material.id, materialUniqueId: material.uniqueId } : mesh!;
		const known: PlainRecord[] = [...(theirs.materials ?? []), ...(theirs.multiMaterials ?? [])];
		const find = (uniqueId: unknown) => this._findRecord(uniqueId) ?? known.find((record) => record.uniqueId === uniqueId);
		const record = { ...file, meshes: [present], ...collectMaterials(present.materialUniqueId, find) };
		return { record, contested: isContested ? [["material"]] : [] };
	}

	/** Whether a material was edited here, and would only exist in this file. */
	private _isLastCopy(material: Material): boolean {
		const { assetCopies, materials } = this._writer.files;
		const isEdited = (part: Material | null) =>
			part !== null && !materials.has(part.uniqueId) && !isSame(this._ownRecords.get(part), assetCopies.get(part.uniqueId)?.ours);
		return !this._safe.has(material) && (isMultiMaterial(material) ? [material, ...material.subMaterials] : [material]).some(isEdited);
	}

	private _getMaterialText(record: PlainRecord): string {
		const text = this._materialTexts.get(record) ?? toElementText(record);
		this._materialTexts.set(record, text);
		return text;
	}

	private _findRecord(uniqueId: unknown): PlainRecord | undefined {
		const material = this._materials.get(uniqueId);
		return material && this._getRecord(material);
	}

	private _getRecord(material: Material): PlainRecord {
		let record = this._records.get(material);
		if (!record) {
			const ours = material.serialize();
			raiseLightCount(material, ours);
			writeBaseSizes(ours, readBaseSizes(material.getActiveTextures()));
			restoreMissingReferences(material, ours);
			record = this._writer.mergeMaterial(ours);
			this._records.set(material, record);
			this._ownRecords.set(material, ours);
		}
		return record;
	}
}

/** The material of a mesh as its file holds it, with the parts of a multi-material. */
function collectMaterials(uniqueId: unknown, find: (uniqueId: unknown) => PlainRecord | undefined) {
	const material = find(uniqueId);
	const parts: unknown[] | undefined = material?.materialsUniqueIds;
	if (!material || !parts) {
		return { materials: material ? [material] : [], multiMaterials: [] };
	}
	return { materials: [...new Set(parts.flatMap((part) => find(part) ?? []))], multiMaterials: [material] };
}

/** Skips numbers of levels that could not be read and whose files still exist. */
function getLevelEntry(master: Mesh, number: number, taken: string[]): string {
	const entry = `${master.id}-lod${number}.json`;
	return taken.includes(entry) ? getLevelEntry(master, number + 1, taken) : entry;
}
