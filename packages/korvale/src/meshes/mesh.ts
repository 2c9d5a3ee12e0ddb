// `Mesh` has its own triangles in a `Geometry`, which several meshes can share; `InstancedMesh` draws a mesh again. Some features
// are in separate files: levels of detail, thin instances, records for files, merging, simplification. Shapes are in builders/,
// bones and morph targets in skeleton/.

import type { Material } from "../materials/index.ts";
import { Matrix } from "../maths/matrix.ts";
import type { FloatArray, IndicesArray, PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass, RegisterNodeType } from "../misc/registries.ts";
import { Tools } from "../misc/tools.ts";
import { type Clones, placeClone } from "../scene/clones.ts";
import type { Node, Scene } from "../scene/index.ts";
import { copyTransformNode } from "../scene/transformNode.ts";
import { AbstractMesh } from "./abstractMesh.ts";
import { boundsChanges } from "./boundsChanges.ts";
import { flattenFaces } from "./flatShading.ts";
import { Geometry } from "./geometry.ts";
import { InstancedMesh } from "./instancedMesh.ts";
import { type LevelOfDetail, LevelsOfDetail } from "./levelsOfDetail.ts";
import { type MergeOptions, mergeMeshes } from "./mergeMeshes.ts";
import { parseMesh, serializeMesh } from "./meshRecord.ts";
import type { SimplificationLevel } from "./simplification/simplifyMesh.ts";
import type { MorphTargetManager } from "./skeleton/morphTargetManager.ts";
import type { Skeleton } from "./skeleton/skeleton.ts";
import { SubMesh } from "./subMesh.ts";
import { ThinInstances } from "./thinInstances.ts";
import { reverseTriangles, VertexData } from "./vertexData.ts";

/** Not enumerable, like `meshLinks` in abstractMesh.ts. */
const inner = Symbol("mesh");

class MeshInner {
	geometry: Geometry | null = null;
	skeleton: Skeleton | null = null;
	morphTargetManager: MorphTargetManager | null = null;
	subMeshes: SubMesh[] = [];
	/** The geometry and its numbers of indices and vertices when `subMeshes` was last updated. */
	fittedGeometry: Geometry | null = null;
	fittedIndices = 0;
	fittedVertices = 0;
	instances: InstancedMesh[] = [];
	levels: LevelsOfDetail | null = null;
	masterMesh: Mesh | null = null;
	thinInstances: ThinInstances | null = null;
	poseMatrix: Matrix | null = null;
	delayLoadState = 0;
	delayLoadingFile: string | null = null;
	waitingLevels: WaitingLevels | null = null;
	waitingFreeze = false;
}

/** Shared, because it is returned for each mesh in every frame. */
const noLevels: LevelOfDetail[] = [];

/** The levels of detail in a file's record. */
export interface WaitingLevels {
	meshIds: string[];
	distances: number[];
}

/** Values that clones get from their source. */
const clonedValues = [
	"isVisible",
	"isPickable",
	"checkCollisions",
	"alwaysSelectAsActiveMesh",
	"layerMask",
	"renderOverlay",
	"overlayAlpha",
	"visibility",
	"receiveShadows",
	"sideOrientation",
	"useFlatShading",
	"material",
	"skeleton",
	"morphTargetManager",
] as const;

export class Mesh extends AbstractMesh {
	static readonly FRONTSIDE = 0;
	static readonly BACKSIDE = 1;
	static readonly DELAYLOADSTATE_NONE = 0;
	static readonly DELAYLOADSTATE_LOADED = 1;
	static readonly DELAYLOADSTATE_LOADING = 2;
	static readonly DELAYLOADSTATE_NOTLOADED = 4;

	visibility = 1;
	checkCollisions = false;
	receiveShadows = false;
	sideOrientation: number | null = null;
	/** Each triangle gets its own normal. */
	useFlatShading = false;

	private _material: Material | null = null;

	[inner] = new MeshInner();

	/** With a `source`, creates a clone with the same geometry, material and skeleton, but its own transform and metadata. */
	constructor(
		name: string,
		scene: Scene,
		parent: Node | null = null,
		source: Mesh | null = null,
		doNotCloneChildren = false,
		clonePhysics = true,
	) {
		super(name, scene);
		if (source) {
			this._copyFrom(source, clonePhysics);
			placeClone(source, this, parent, doNotCloneChildren, clonePhysics);
		} else {
			this.parent = parent;
		}
	}

	override getClassName(): string {
		return "Mesh";
	}

	override get isBlocked(): boolean {
		return this[inner].masterMesh !== null;
	}

	/** Null: uses the scene's default material. */
	get material(): Material | null {
		return this._material;
	}

	set material(material: Material | null) {
		this._material = material ?? null;
	}

	get skeleton(): Skeleton | null {
		return this[inner].skeleton;
	}

	set skeleton(skeleton: Skeleton | null) {
		this[inner].skeleton = skeleton ?? null;
		boundsChanges.count++;
	}

	get morphTargetManager(): MorphTargetManager | null {
		return this[inner].morphTargetManager;
	}

	set morphTargetManager(manager: MorphTargetManager | null) {
		this[inner].morphTargetManager = manager ?? null;
		boundsChanges.count++;
	}

	// ── Geometry ──

	get geometry(): Geometry | null {
		return this[inner].geometry;
	}

	/** Called by `Geometry.applyToMesh` and `releaseForMesh`. A geometry without meshes is removed from the scene's list. */
	_setGeometry(geometry: Geometry | null, disposeUnused = false): void {
		const own = this[inner];
		const previous = own.geometry;
		if (previous === geometry) {
			return;
		}
		own.geometry = geometry;
		boundsChanges.count++;
		geometry?._join(this);
		previous?._leave(this, disposeUnused);
	}

	private _ownGeometry(): Geometry {
		return this.geometry ?? new Geometry(Tools.RandomId(), this.getScene(), null, false, this);
	}

	/** Affects all meshes that share the geometry. */
	setVerticesData(kind: string, data: FloatArray, updatable = false): this {
		this._ownGeometry().setVerticesData(kind, data, updatable);
		return this;
	}

	updateVerticesData(kind: string, data: FloatArray): this {
		const geometry = this._ownGeometry();
		geometry.setVerticesData(kind, data, geometry.isUpdatable(kind));
		return this;
	}

	setAllVerticesData(data: VertexData, updatable = false): this {
		this._ownGeometry().setAllVerticesData(data, updatable);
		return this;
	}

	setIndices(indices: IndicesArray): this {
		this._ownGeometry().setIndices(indices);
		return this;
	}

	/** From now on, changes of the vertices only affect this mesh. */
	makeGeometryUnique(): this {
		const { geometry } = this;
		if (geometry && geometry.meshes.length > 1) {
			geometry.copy(Tools.RandomId()).applyToMesh(this);
		}
		return this;
	}

	/** Gives each triangle its own vertices, with the triangle's normal. */
	convertToFlatShadedMesh(): this {
		return this._changeVertices((data) => flattenFaces(data, this.hasReversedFaces));
	}

	/** Transforms the vertices. The mesh's own transform stays the same. */
	bakeTransformIntoVertices(matrix: Matrix): this {
		return this._changeVertices((data) => data.transform(matrix));
	}

	/** Applies the mesh's own transform to its vertices, and resets it. */
	bakeCurrentTransformIntoVertices(): this {
		const local = new Matrix();
		this._composeLocal(local);
		this.bakeTransformIntoVertices(local);
		this.position.set(0, 0, 0);
		this.rotation.set(0, 0, 0);
		this.scaling.set(1, 1, 1);
		this.rotationQuaternion?.set(0, 0, 0, 1);
		this.setPreTransformMatrix(new Matrix());
		return this;
	}

	/** Turns the surface inside out. */
	flipFaces(): this {
		return this._changeVertices((data) => {
			data.normals = data.normals ? Float32Array.from(data.normals, (value) => -value) : null;
			// Swaps vertices within each triangle, because sub-meshes refer to ranges of indices.
			data.indices = data.indices ? reverseTriangles(data.indices) : null;
		});
	}

	private _changeVertices(change: (data: VertexData) => void): this {
		if (this.geometry) {
			const data = VertexData.ExtractFromMesh(this);
			change(data);
			data.applyToMesh(this, this.geometry.isUpdatable("position"));
		}
		return this;
	}

	// ── Sub-meshes ──

	/** A single one for the whole mesh, until others are created. */
	get subMeshes(): SubMesh[] {
		const own = this[inner];
		const { geometry } = own;
		const indices = geometry?.getTotalIndices() ?? 0;
		const vertices = geometry?.getTotalVertices() ?? 0;
		if (own.fittedGeometry !== geometry || own.fittedIndices !== indices || own.fittedVertices !== vertices) {
			this._fitSubMeshes(indices, vertices);
		}
		return own.subMeshes;
	}

	set subMeshes(subMeshes: SubMesh[]) {
		const own = this[inner];
		own.subMeshes = subMeshes;
		own.fittedGeometry = own.geometry;
		own.fittedIndices = own.geometry?.getTotalIndices() ?? 0;
		own.fittedVertices = own.geometry?.getTotalVertices() ?? 0;
	}

	/** Sub-meshes are kept if the new geometry still has their range. One that covered everything still does. */
	private _fitSubMeshes(indices: number, vertices: number): void {
		const own = this[inner];
		const present = own.subMeshes;
		const wasWhole = present.length === 1 && present[0]!.indexStart === 0 && present[0]!.indexCount === own.fittedIndices;
		const hasRoom = present.every((part) => part.indexStart + part.indexCount <= indices);
		if (present.length > 0 && !wasWhole && hasRoom) {
			this.subMeshes = present;
			return;
		}
		this.subMeshes = [];
		if (vertices > 0) {
			new SubMesh(wasWhole ? present[0]!.materialIndex : 0, 0, vertices, 0, indices, this);
		}
	}

	// ── Instances ──

	get instances(): InstancedMesh[] {
		return this[inner].instances;
	}

	createInstance(name: string): InstancedMesh {
		return new InstancedMesh(name, this);
	}

	/** Adds a removed instance again, also to the scene. */
	addInstance(instance: InstancedMesh): void {
		instance._joinSource();
		this.getScene().addMesh(instance);
	}

	/** Also removes the instance from the scene, without disposing it. It can be added again. */
	removeInstance(instance: InstancedMesh): void {
		instance._leaveSource();
		this.getScene().removeMesh(instance);
	}

	/** The thin instances, for the renderer; null when there are none. */
	get thinInstances(): ThinInstances | null {
		return this[inner].thinInstances;
	}

	get hasThinInstances(): boolean {
		return this.thinInstanceCount > 0;
	}

	get thinInstanceCount(): number {
		return this[inner].thinInstances?.count ?? 0;
	}

	/** The matrix is relative to the mesh. Returns the index of the (first) new instance. */
	thinInstanceAdd(matrix: Matrix | Matrix[], _refresh = true): number {
		const own = this[inner];
		own.thinInstances ??= new ThinInstances();
		const index = own.thinInstances.add(Array.isArray(matrix) ? matrix : [matrix]);
		this.thinInstanceRefreshBoundingInfo();
		return index;
	}

	thinInstanceSetMatrixAt(index: number, matrix: Matrix, _refresh = true): void {
		if (!this[inner].thinInstances) {
			throw new RangeError(`"${this.name}" has no thin instances.`);
		}
		this[inner].thinInstances.set(index, matrix);
		this.thinInstanceRefreshBoundingInfo();
	}

	/** The matrices as they were set. */
	thinInstanceGetWorldMatrices(): Matrix[] {
		return this[inner].thinInstances?.getAll() ?? [];
	}

	/** The bounds are computed again when they are next used. */
	thinInstanceRefreshBoundingInfo(): void {
		this._forgetLocalExtent();
	}

	protected override _measureLocalExtent(): Float64Array | null {
		const extent = super._measureLocalExtent();
		const thin = this[inner].thinInstances;
		return extent && thin && thin.count > 0 ? thin.measureExtent(extent) : extent;
	}

	// ── Levels of detail ──

	/** The farthest level comes first. */
	getLODLevels(): LevelOfDetail[] {
		return this[inner].levels?.levels ?? noLevels;
	}

	/** From `distance` on, `mesh` is drawn instead of this one; null: nothing is drawn. */
	addLODLevel(distance: number, mesh: Mesh | null): this {
		const own = this[inner];
		own.levels ??= new LevelsOfDetail();
		own.levels.add(distance, mesh);
		if (mesh) {
			mesh._masterMesh = this;
		}
		return this;
	}

	removeLODLevel(mesh: Mesh | null): this {
		this[inner].levels?.remove(mesh);
		if (mesh?._masterMesh === this) {
			mesh._masterMesh = null;
		}
		return this;
	}

	/** The mesh that is drawn at this distance from the camera: this one, one of its levels, or none. */
	getLODAt(distance: number): Mesh | null {
		const { levels } = this[inner];
		return levels ? levels.meshAt(distance, this) : this;
	}

	/** The mesh for which this one is a level of detail. */
	get _masterMesh(): Mesh | null {
		return this[inner].masterMesh;
	}

	set _masterMesh(mesh: Mesh | null) {
		this[inner].masterMesh = mesh;
		this.getScene()._treeChanges.add(this);
	}

	// ── Skin ──

	/** The transform of the mesh when it was bound to its skeleton; see `Skeleton.needInitialSkinMatrix`. */
	getPoseMatrix(): Matrix {
		this[inner].poseMatrix ??= new Matrix();
		return this[inner].poseMatrix;
	}

	updatePoseMatrix(matrix: Matrix): void {
		this.getPoseMatrix().copyFrom(matrix);
	}

	// ── Geometry that is loaded later ──

	get delayLoadState(): number {
		return this[inner].delayLoadState;
	}

	set delayLoadState(state: number) {
		this[inner].delayLoadState = state;
	}

	/** The file with its geometry. */
	get delayLoadingFile(): string | null {
		return this[inner].delayLoadingFile;
	}

	set delayLoadingFile(file: string | null) {
		this[inner].delayLoadingFile = file;
	}

	// ── Set by the parser until the whole scene is loaded ──

	/** See `linkLevelsOfDetail`. */
	get _waitingLevels(): WaitingLevels | null {
		return this[inner].waitingLevels;
	}

	set _waitingLevels(levels: WaitingLevels | null) {
		this[inner].waitingLevels = levels;
	}

	/** The world matrix will be frozen when the mesh has its parent. */
	get _waitingFreezeWorldMatrix(): boolean {
		return this[inner].waitingFreeze;
	}

	set _waitingFreezeWorldMatrix(value: boolean) {
		this[inner].waitingFreeze = value;
	}

	// ── Copies ──

	/** Children are cloned, too. Their names begin with that of the clone. */
	override clone(
		name: string,
		parent: Node | null = null,
		doNotCloneChildren = false,
		clonePhysics = true,
		copyThinInstances = false,
	): Mesh | null {
		// Subclasses have the same constructor, so clones are of the same class.
		const type = this.constructor as typeof Mesh;
		const clone = new type(name, this.getScene(), parent, this, doNotCloneChildren, clonePhysics);
		if (copyThinInstances) {
			clone[inner].thinInstances = this[inner].thinInstances?.clone() ?? null;
		}
		return clone;
	}

	/** Levels of detail belong to a single mesh, and usually hang elsewhere in the tree. */
	override _joinClones(source: Mesh, clones: Clones): void {
		for (const { distanceOrScreenCoverage, mesh } of this.getLODLevels().length > 0 ? [] : source.getLODLevels()) {
			const clone = mesh && (clones.get(mesh) ?? mesh.clone(mesh.name, (clones.get(mesh.parent!) as Node) ?? mesh.parent, true, false));
			this.addLODLevel(distanceOrScreenCoverage, clone as Mesh | null); // of the same class
		}
	}

	private _copyFrom(source: Mesh, clonePhysics: boolean): void {
		copyTransformNode(source, this, clonePhysics);
		Object.assign(this, Object.fromEntries(clonedValues.map((name) => [name, source[name]])));
		this.overlayColor.copyFrom(source.overlayColor);
		if (source[inner].poseMatrix) {
			this.updatePoseMatrix(source[inner].poseMatrix);
		}
		source.geometry?.applyToMesh(this);
		if (source.skeleton || source.morphTargetManager) {
			// Their pose counts, too, but is only measured when a scene is loaded.
			const { minimum, maximum } = source.boundingInfo;
			this._setLocalExtent([...minimum.asArray(), ...maximum.asArray()]);
		}
		this.subMeshes = [];
		for (const part of source.subMeshes) {
			new SubMesh(part.materialIndex, part.verticesStart, part.verticesCount, part.indexStart, part.indexCount, this);
		}
	}

	/** Creates a simplified mesh for each level, by edge collapses with the smallest error. Doesn't block the page. */
	async simplify(levels: SimplificationLevel[], onSuccess?: (mesh: Mesh, level: number) => void): Promise<void> {
		const { simplifyMesh } = await import("./simplification/simplifyMesh.ts");
		await simplifyMesh(this, levels, onSuccess);
	}

	/** Merges meshes into one, at their positions in world space. Null when none of them has vertices. */
	static MergeMeshes(meshes: Mesh[], options: MergeOptions = {}): Mesh | null {
		return mergeMeshes(meshes, options);
	}

	// ── Files and the end ──

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		return serializeMesh(this, record);
	}

	static override Parse(record: PlainRecord, scene: Scene, rootUrl = ""): Mesh {
		return parseMesh(record, scene, rootUrl);
	}

	/** Also disposes its instances and levels of detail. A geometry is removed from the scene with its last mesh. */
	override dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		if (this.isDisposed()) {
			return;
		}
		const own = this[inner];
		const { material } = this;
		own.masterMesh?.removeLODLevel(this);
		for (const { mesh } of this.getLODLevels().slice()) {
			mesh?.dispose(false, disposeMaterialAndTextures);
		}
		for (const instance of own.instances.slice().reverse()) {
			instance.dispose(doNotRecurse);
		}
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
		// Not disposed, because other code may still use it for another mesh.
		this._setGeometry(null);
		if (disposeMaterialAndTextures) {
			material?.dispose(false, true);
		}
	}
}

RegisterNodeType("Mesh", (name, scene) => new Mesh(name, scene));

RegisterClass("KORVALE.Mesh", Mesh);
