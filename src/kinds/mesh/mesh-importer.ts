// Registers the material classes that scene files name.
import "korvale-materials";
import {
	binaryAttributes,
	Geometry,
	InstancedMesh,
	Material,
	Matrix,
	Mesh,
	NodeMaterial,
	type PlainRecord,
	ReadBinaryGeometry,
	type Scene,
	Skeleton,
} from "korvale";
import { raiseLightCount } from "../../tools/material/lights.ts";
import { withNewIds } from "../../tools/new-ids.ts";
import { isMissing } from "../../tools/reason.ts";
import { createMismatchError, getDataName } from "../files/data-files.ts";
import { createScratch } from "../files/file-for-each.ts";
import { markLists } from "../files/mark-lists.ts";
import { isSame } from "../files/merge/merge.ts";
import { rememberMissingReference } from "../files/missing-references.ts";
import type { MaterialVersion, SceneLoading } from "../files/scene-file-kind.ts";
import { RecordWatch } from "../files/unread-values.ts";
import { readBody } from "./body-records.ts";
import { CollisionMesh } from "./collision-mesh.ts";
import { getGeometryVersion } from "./geometry-files.ts";
import { getLayout, hasCounts, hasSize } from "./merged-geometry.ts";
import { agreeOnShape, buildShape, isShape, updateShape } from "./shapes.ts";
import { explainUnread, UnreadMaterial } from "./unread-material.ts";

/** How many mesh files are read at once, with their geometry. While some become meshes, the next ones are being read. */
const filesAtOnce = 400;
const readsAtOnce = 3;

/** What a merge can do to the vertices of a mesh: remove them, or keep those of one side. */
const gone = "gone";
const changed = "of another version than its values";

/** A file of "meshes" or "lods", that is becoming a mesh. */
interface MeshFile {
	name: string;
	record: PlainRecord;
	/** The files that the record names. */
	levelNames: string[];
	geometryNames: string[];
	levels: MeshFile[];
}

interface LoadedGeometry {
	geometry: Geometry;
	/** Those of the mesh that was saved with it; meshes that share the geometry have the same. */
	subMeshes?: PlainRecord[];
	/** What has become of the file, if the geometry was built from the values of a shape. */
	fault?: string;
	/** Whether the record of a shape tells its size. Those of clones may be outdated. */
	hasKnownSize?: boolean;
	/** A mesh whose shape has values of both sides. */
	merged?: Mesh;
}

const serialize = (object: { serialize(): PlainRecord }) => object.serialize();
/** Keys that are resolved once all kinds are read, or stored in files beside the mesh's. */
const links =
	/^(parentId|metadata|material(Unique)?Id|morphTargetManagerId|geometry(Unique)?Id|subMeshes|instances|lod.*|boundingBox.*|has[A-Z].*)$/;
const arrays = new Set<string>(binaryAttributes.map(({ key }) => key));
const meshWatch = new RecordWatch<Mesh>(
	(record) => Mesh.Parse(record, createScratch().scene),
	serialize,
	(key) => links.test(key) || arrays.has(key),
);
const instanceWatch = new RecordWatch<InstancedMesh>(
	(record) => InstancedMesh._FromRecord(record, new Mesh("", createScratch().scene)),
	serialize,
	(key) => key === "parentId" || key === "metadata",
);
const materialWatch = new RecordWatch<Material>((record) => {
	const { scene } = createScratch();
	// Without blocks there is no such material.
	const blocks = record.customType === "KORVALE.NodeMaterial" ? { blocks: makeDefaultBlocks(scene) } : {};
	return Material.Parse({ ...record, ...blocks }, scene);
}, serialize);

function makeDefaultBlocks(scene: Scene): PlainRecord[] {
	const material = new NodeMaterial("", scene);
	material.setToDefault();
	return material.serialize().blocks;
}

/** What a mesh's file has beside the mesh. */
const sections = new Set([
	...["metadata", "basePoseMatrix", "geometries", "meshes", "materials", "multiMaterials"],
	...["lods", "masterMeshId", "distanceOrScreenCoverage", "isCollisionMesh", "collisionMeshType"],
]);

/** Removed meshes may come back after all others were read, and share materials and geometry with them. */
const importers = new WeakMap<SceneLoading, MeshImporter>();

/** Reads meshes with their materials, geometry, instances and levels of detail. What several files share is made once. */
export async function loadMeshes(entries: readonly string[], loading: SceneLoading): Promise<void> {
	const importer = new MeshImporter(loading, importers.get(loading));
	importers.set(loading, importer);
	const coming: Promise<MeshFile[]>[] = [];
	for (let next = 0; next < entries.length || coming.length > 0; ) {
		for (; next < entries.length && coming.length < readsAtOnce; next += filesAtOnce) {
			const read = importer.readFiles(entries.slice(next, next + filesAtOnce));
			read.catch(() => {}); // a failure arrives with the await
			coming.push(read);
		}
		for (const master of await coming.shift()!) {
			importer.importFile(master);
			await loading.yielder.yieldIfDue();
		}
	}
	importer.importOutdated();
	await importer.restoreSkeletons();
	importer.agreeOnShapes();
	await importer.agreeOnMaterials();
}

class MeshImporter {
	private readonly _materials: Map<number, Material>;
	/** By the number of a material, which was created from the first. */
	private readonly _versions = new Map<number, MaterialVersion[]>();
	private readonly _geometries: Map<string, LoadedGeometry>;
	/** By name of a geometry file, each of which is read once, however many meshes share it; null before, and once a mesh has used it. */
	private readonly _contents = new Map<string, Uint8Array | Error | null>();
	/** Files whose geometry only fits another mesh. */
	private readonly _outdated: MeshFile[] = [];
	/** Meshes without the skeleton that their files name, by its id. */
	private readonly _boneless = new Map<string, Mesh[]>();

	private readonly _scene: Scene;

	constructor(
		private readonly _loading: SceneLoading,
		former?: MeshImporter,
	) {
		this._scene = _loading.scene;
		this._materials = new Map(former?._materials);
		// What was wrong with them is mended, and reported.
		const known = [...(former?._geometries ?? [])].map(([id, { fault, merged, ...loaded }]) => [id, loaded] as const);
		this._geometries = new Map(known);
	}

	/** The records of meshes and their levels of detail; their geometry is at hand too. */
	async readFiles(entries: string[]): Promise<MeshFile[]> {
		const masters = await this._readRecords(entries.map((entry) => `meshes/${entry}`));
		const levels = new Map((await this._readRecords(masters.flatMap(({ levelNames }) => levelNames))).map((file) => [file.name, file]));
		for (const master of masters) {
			master.levels = master.levelNames.flatMap((name) => levels.get(name) ?? []);
		}
		await this._readGeometries(masters.flatMap((master) => [master, ...master.levels]));
		return masters;
	}

	private async _readRecords(names: string[]): Promise<MeshFile[]> {
		const found: MeshFile[] = [];
		for await (const { name, content } of this._loading.read(names)) {
			try {
				const record = this._loading.parse(name, content);
				// Fails for lists that are damaged: later, that would end the whole load.
				found.push({ name, record, levelNames: getLevelNames(record), geometryNames: getGeometryNames(record), levels: [] });
			} catch (error) {
				this._fail(name, error);
			}
			await this._loading.yielder.yieldIfDue();
		}
		return found;
	}

	private async _readGeometries(meshFiles: MeshFile[]): Promise<void> {
		const names = new Set(meshFiles.flatMap(({ geometryNames }) => geometryNames));
		const unread = [...names].filter((name) => !this._contents.has(name));
		for (const name of unread) {
			this._contents.set(name, null);
		}
		for await (const { name, content } of this._loading.read(unread)) {
			this._contents.set(name, content);
		}
	}

	importFile(file: MeshFile): void {
		if (file.record.type === "GaussianSplattingMesh") {
			this._loading.splats.set(file.name, file.record);
			return;
		}
		try {
			if (this._isOutdated(file.record.meshes?.[0])) {
				this._outdated.push(file);
			} else {
				this._importWithLevels(file);
			}
		} catch (error) {
			this._fail(file.name, error); // damaged values can't be compared with the vertices
		}
	}

	/** Whether a colleague has reshaped the original of a clone: the clone gets the new geometry, too, once that is there. */
	private _isOutdated(entry: PlainRecord = {}): boolean {
		const content = entry.delayLoadingFile && !this._geometries.has(entry.geometryId) && this._contents.get(getGeometryName(entry));
		return content instanceof Uint8Array && !hasCounts(content, getLayout(entry, content));
	}

	/** Only once all others are known: one of them may share the geometry, and belong to it. */
	importOutdated(): void {
		for (const file of this._outdated) {
			this._importWithLevels(file);
		}
	}

	/** A clone shares the skeleton of its original. If a colleague has removed both, git still has them. */
	async restoreSkeletons(): Promise<void> {
		const { _loading: loading, _boneless: boneless } = this;
		const names = [...boneless.keys()].map((id) => `skeletons/${id}.json`);
		for await (const { name, content } of loading.read(names)) {
			const disposeNewer = markLists(loading.lists);
			try {
				const skeleton = loading.make(() => Skeleton.Parse(loading.parse(name, content), this._scene));
				for (const mesh of boneless.get(skeleton.id) ?? []) {
					mesh.skeleton = skeleton;
				}
				boneless.delete(skeleton.id);
				loading.claim(name);
				loading.add(skeleton);
			} catch {
				disposeNewer(); // those that are damaged were reported before
			}
		}
		for (const [id, meshes] of boneless) {
			for (const mesh of meshes) {
				rememberMissingReference(mesh, (record) => {
					record.skeletonId ??= id;
				});
			}
		}
	}

	/** A merged shape is built from its merged values, whichever vertices are in the file. */
	agreeOnShapes(): void {
		for (const { geometry, fault, hasKnownSize, merged } of this._geometries.values()) {
			agreeOnShape(geometry, merged);
			const outcome = fault || merged || hasKnownSize === false ? updateShape(geometry) : "same";
			const [first, ...others] = geometry.meshes;
			if (!first || (!fault && outcome === "same")) {
				continue;
			}
			const words =
				outcome === "kept"
					? "It keeps the shape in that file until one of its values is changed."
					: "It was built anew from its values, and the next save stores it.";
			const owners = `"${first.name}"${others.length > 0 ? `, shared by ${others.length} more,` : ""}`;
			this._loading.warn(`The file with the vertices of ${owners} is ${fault ?? changed}, as after a merge. ${words}`);
		}
	}

	private _importWithLevels(file: MeshFile): Mesh | undefined {
		const master = this._tryImport(file);
		const read = new Set<string>();
		// A level of detail is nothing without its mesh: its file is left alone until the mesh is back.
		for (const level of master ? file.levels : []) {
			const { masterMeshId, distanceOrScreenCoverage } = level.record;
			const isCopy = this._loading.copies.get(masterMeshId)?.includes(master!.id);
			const mesh = this._tryImport(isCopy ? copyLevel(level) : level);
			if (mesh) {
				read.add(level.name);
			}
			if (mesh && (isCopy || master!.id === masterMeshId) && distanceOrScreenCoverage !== undefined) {
				mesh.material = master!.material;
				master!.addLODLevel(distanceOrScreenCoverage, mesh);
			}
		}
		const entries: string[] = file.record.lods ?? [];
		const unread = new Map([...entries.entries()].filter(([, entry]) => !read.has(`lods/${entry}`)));
		if (master && unread.size > 0) {
			this._loading.files.unreadLevels.set(master, unread);
		}
		return master;
	}

	private _tryImport(file: MeshFile): Mesh | undefined {
		const disposeNewer = markLists(this._loading.lists);
		try {
			const mesh = this._loading.make(() => this._importMeshes(file.record));
			this._claim(file);
			this._loading.step();
			return mesh;
		} catch (error) {
			disposeNewer();
			this._fail(file.name, error);
			return undefined;
		}
	}

	private _importMeshes(file: PlainRecord): Mesh {
		if (!file.meshes?.length) {
			throw new Error("it holds no mesh");
		}
		this._importMaterials(file);
		const [mesh]: Mesh[] = file.meshes.map((entry: PlainRecord) => this._importMesh(file, entry));
		const unknown = Object.entries(file).filter(([key]) => !sections.has(key));
		if (unknown.length > 0) {
			this._loading.files.unknownSections.set(mesh!, Object.fromEntries(unknown));
		}
		return mesh!;
	}

	private _importMesh(file: PlainRecord, entry: PlainRecord): Mesh {
		const { _scene: scene, _loading: loading } = this;
		// Levels of detail have files of their own. Only distances beyond which nothing is drawn are part of the record.
		const { delayLoadingFile, _binaryInfo, _furtherBinaryInfo, lodMeshIds, lodDistances, lodCoverages, instances, ...record } = entry;
		const loaded = entry.geometryId ? this._importGeometry(file, entry) : null;
		if (loaded) {
			// The engine finds the geometry by the record's id, and gives the mesh these parts.
			record.subMeshes = entry.subMeshes ?? loaded.subMeshes;
		}
		const fail = (error: Error) => loading.fail("mesh", `${entry.id}.json`, error);
		if (file.isCollisionMesh) {
			record.type = "CollisionMesh";
		}
		const mesh = meshWatch.read(record, (valid) => Mesh.Parse(valid, scene, loading.rootUrl), fail)!; // the engine makes one of any record
		for (const instance of instances ?? []) {
			instanceWatch.read(instance, (valid) => InstancedMesh._FromRecord(valid, mesh), fail);
		}
		if (loaded && delayLoadingFile && isShape(entry.metadata)) {
			loaded.hasKnownSize ||= hasSize(loaded.geometry, entry);
			loaded.merged ??= entry.boundingBoxMinimum ? undefined : mesh;
		}
		if (file.basePoseMatrix && !isIdentity(file.basePoseMatrix)) {
			mesh.updatePoseMatrix(Matrix.FromArray(file.basePoseMatrix));
		}
		if (mesh instanceof CollisionMesh) {
			mesh.completeReading(file.collisionMeshType);
		}
		const culledFrom: number[] = (lodDistances ?? []).slice(0, (lodDistances?.length ?? 0) - (lodMeshIds?.length ?? 0));
		for (const distance of culledFrom) {
			mesh.addLODLevel(distance, null);
		}

		loading.awaitParent(mesh, entry.metadata?.parentId);
		for (const [index, instance] of mesh.instances.entries()) {
			loading.awaitParent(instance, instances?.[index]?.metadata?.parentId);
			readBody(instance, fail);
			loading.add(instance);
		}
		readBody(mesh, fail);
		loading.add(mesh);
		this._rememberMissing(mesh, entry);
		return mesh;
	}

	/** Files name their materials by number; the first file that brings one makes it. */
	private _importMaterials(file: PlainRecord) {
		for (const record of [...(file.materials ?? []), ...(file.multiMaterials ?? [])] as PlainRecord[]) {
			if (record.uniqueId !== undefined && this._materials.has(record.uniqueId)) {
				this._compareVersions(record, file.meshes[0].id);
				continue;
			}
			this._loading.files.assetCopies.set(record.uniqueId, { ours: record, stored: record });
			const newest = this._loading.getNewest(record);
			// Where the material has a file of its own, all meshes show that, whatever their copies say.
			if (newest === record) {
				this._versions.set(record.uniqueId, [{ record, meshes: [file.meshes[0].id] }]);
			}
			const fail = (error: Error) => this._loading.fail("material", record.name, error);
			let material = materialWatch.read(newest, (valid) => Material.Parse(valid, this._scene, this._loading.rootUrl), fail);
			if (!material) {
				fail(new Error(explainUnread(record, this._scene)));
				material = new UnreadMaterial(record, this._scene);
			}
			raiseLightCount(material);
			this._materials.set(record.uniqueId, material);
		}
	}

	private _compareVersions(record: PlainRecord, mesh: string) {
		const versions = this._versions.get(record.uniqueId);
		const known = versions?.find((version) => isSame(version.record, record));
		known ? known.meshes.push(mesh) : versions?.push({ record, meshes: [mesh] });
	}

	/**
	 * Each mesh's file has a copy. They differ after a merge in which one side changed the material, and the other gave it to
	 * more meshes.
	 */
	async agreeOnMaterials(): Promise<void> {
		const differing = [...this._versions].filter(([, { length }]) => length > 1);
		if (differing.length === 0) {
			return;
		}
		const versions = new Map(differing.map(([uniqueId, versions]) => [this._materials.get(uniqueId)!, versions])); // set with the first version
		for (const [material, last] of await this._loading.agreeOnMaterials(versions)) {
			const mesh = this._loading.lists.meshes.find(({ id }) => id === last.meshes[0]);
			this._loading.warn(
				`The files of this scene hold different versions of the material "${material.name}", as after a merge. Where they contradict each other, that of "${mesh?.name}" counts, and the next save gives it to all meshes.`,
			);
		}
	}

	private _importGeometry(file: PlainRecord, entry: PlainRecord): LoadedGeometry {
		const id: string = entry.geometryId;
		const known = this._geometries.get(id);
		if (known && !known.geometry.isDisposed()) {
			return known;
		}
		const loaded = entry.delayLoadingFile ? this._readGeometry(entry) : this._createGeometry(entry, findInlineGeometry(file, id));
		this._geometries.set(id, loaded);
		return loaded;
	}

	private _readGeometry(entry: PlainRecord): LoadedGeometry {
		const name = getGeometryName(entry);
		const content = this._contents.get(name);
		const info = content instanceof Uint8Array ? getLayout(entry, content) : {};
		const isWhole = content instanceof Uint8Array && hasCounts(content, info);
		const built = isWhole ? null : this._buildGeometry(entry, content);
		if (built) {
			return built;
		}
		if (!content || content instanceof Error) {
			throw content ?? new Error(`${name} was not read`);
		}
		if (!isWhole) {
			throw createMismatchError(name, "the mesh", content);
		}
		const { subMeshes, ...arrays } = ReadBinaryGeometry(content, info);
		const loaded = { ...this._createGeometry(entry, arrays), subMeshes };
		const version = getGeometryVersion(loaded.geometry, JSON.stringify(subMeshes ?? []));
		this._loading.rememberData(loaded.geometry, { name, version }, content);
		return loaded;
	}

	/** Replaces the file of a shape that is gone, or of another version. One that several meshes share may be damaged, and is left for repair. */
	private _buildGeometry(entry: PlainRecord, content: unknown): LoadedGeometry | null {
		const isShared = this._outdated.filter(({ record }) => record.meshes[0].geometryId === entry.geometryId).length > 1;
		const shape = isMissing(content) || (content instanceof Uint8Array && !isShared) ? buildShape(entry.metadata) : null;
		if (!shape) {
			return null;
		}
		const loaded = this._createGeometry(entry, shape);
		if (content instanceof Uint8Array) {
			// It matches no version, so the next save writes it.
			this._loading.rememberData(loaded.geometry, { name: getGeometryName(entry), version: "" }, content);
		}
		return { ...loaded, fault: content instanceof Uint8Array ? changed : gone };
	}

	private _createGeometry(entry: PlainRecord, arrays: PlainRecord): LoadedGeometry {
		const geometry = Geometry.Parse({ ...arrays, id: entry.geometryId, uniqueId: entry.geometryUniqueId }, this._scene);
		if (!geometry) {
			throw new Error("its geometry has no vertices");
		}
		return { geometry };
	}

	/** Remembers a skeleton or morph targets that could not be read, so that the mesh finds them once they are repaired. */
	private _rememberMissing(mesh: Mesh, entry: PlainRecord) {
		if (entry.skeletonId && !mesh.skeleton) {
			this._boneless.set(entry.skeletonId, [...(this._boneless.get(entry.skeletonId) ?? []), mesh]);
		}
		if (entry.morphTargetManagerId) {
			rememberMissingReference(mesh, (record) => {
				record.morphTargetManagerId ??= entry.morphTargetManagerId;
			});
		}
	}

	/** Only once the mesh exists: if it fails, its geometry must stay available for the other files that use it. */
	private _claim(file: MeshFile) {
		this._loading.claim(file.name);
		for (const name of file.geometryNames) {
			this._loading.claim(name);
			this._contents.set(name, null);
		}
	}

	private _fail(name: string, error: unknown) {
		this._loading.fail("mesh", name, error);
		this._loading.step();
	}
}

/** Of all meshes but fitted ones. */
const isIdentity = (matrix: number[]) => matrix.every((value, index) => value === (index % 5 === 0 ? 1 : 0));

const copyLevel = (level: MeshFile): MeshFile => ({
	...level,
	record: { ...level.record, meshes: level.record.meshes.map(withNewIds) },
});

const getLevelNames = (record: PlainRecord): string[] => (record.lods ?? []).map((entry: string) => `lods/${entry}`);

function findInlineGeometry(file: PlainRecord, id: string): PlainRecord {
	const found = file.geometries?.vertexData?.find((geometry: PlainRecord) => geometry.id === id);
	if (!found) {
		throw new Error(`its geometry "${id}" is missing`);
	}
	return found;
}

const getGeometryName = (entry: PlainRecord) => getDataName("geometries", entry.delayLoadingFile);

const getGeometryNames = (file: PlainRecord): string[] =>
	(file.meshes ?? []).filter((entry: PlainRecord) => entry.delayLoadingFile).map(getGeometryName);
