// Meshes: `Mesh` has triangles of its own in a `Geometry`, which others may share; `InstancedMesh` shows a mesh once more.
// What belongs to a mesh but stands on its own has a file of its own: levels of detail, thin instances, the record for
// files, merging, simplification. Shapes lie in builders/, bones and morph targets in skeleton/.

import type { Material } from "../materials/index.ts";
import { Matrix } from "../maths/matrix.ts";
import type { FloatArray, IndicesArray, PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass, RegisterNodeType } from "../misc/registries.ts";
import { Tools } from "../misc/tools.ts";
import type { Node, Scene } from "../scene/index.ts";
import { cloneChildren, copyTransformNode } from "../scene/transformNode.ts";
import { AbstractMesh } from "./abstractMesh.ts";
import { boundsChanges } from "./boundsChanges.ts";
import { flattenFaces } from "./flatShading.ts";
import { Geometry } from "./geometry.ts";
import { InstancedMesh } from "./instancedMesh.ts";
import { type LevelOfDetail, LevelsOfDetail } from "./levelsOfDetail.ts";
import { type MergeOptions, mergeMeshes } from "./mergeMeshes.ts";
import { parseMesh, serializeMesh } from "./meshRecord.ts";
import { type SimplificationLevel, simplifyMesh } from "./simplification/simplifyMesh.ts";
import type { MorphTargetManager } from "./skeleton/morphTargetManager.ts";
import type { Skeleton } from "./skeleton/skeleton.ts";
import { SubMesh } from "./subMesh.ts";
import { ThinInstances } from "./thinInstances.ts";
import { reverseTriangles, VertexData } from "./vertexData.ts";

/** Off the enumerable fields, as `meshLinks` in abstractMesh.ts. */
const inner = Symbol("mesh");

class MeshInner {
	geometry: Geometry | null = null;
	skeleton: Skeleton | null = null;
	morphTargetManager: MorphTargetManager | null = null;
	subMeshes: SubMesh[] = [];
	/** The geometry, and how many indices and vertices it had, when `subMeshes` was last fitted to it. */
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

/** Asked for each mesh on each frame, so it is always the same one. */
const noLevels: LevelOfDetail[] = [];

/** Levels of detail as a file names them. */
export interface WaitingLevels {
	meshIds: string[];
	distances: number[];
}

/** Values of a mesh that its clones take over. */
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
	receiveShadows = false;
	sideOrientation: number | null = null;
	/** Each triangle gets one normal. */
	useFlatShading = false;

	private _material: Material | null = null;

	[inner] = new MeshInner();

	/** With a `source`, a clone of it: same geometry, material and skeleton, its own transform and metadata. */
	constructor(
		name: string,
		scene: Scene,
		parent: Node | null = null,
		source: Mesh | null = null,
		doNotCloneChildren = false,
		_clonePhysics = true,
	) {
		super(name, scene);
		if (source) {
			this._copyFrom(source);
		}
		this.parent = parent;
		if (source && !doNotCloneChildren) {
			cloneChildren(source, this);
		}
	}

	override getClassName(): string {
		return "Mesh";
	}

	override get isBlocked(): boolean {
		return this[inner].masterMesh !== null;
	}

	/** Null: the scene's default material draws it. */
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

	/** Called through `Geometry.applyToMesh` and `releaseForMesh`. A geometry that nobody uses leaves the scene's list. */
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

	/** All meshes that share the geometry follow. */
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

	/** From now on changes of the vertices reach this mesh alone. */
	makeGeometryUnique(): this {
		const { geometry } = this;
		if (geometry && geometry.meshes.length > 1) {
			geometry.copy(Tools.RandomId()).applyToMesh(this);
		}
		return this;
	}

	/** Gives each triangle vertices of its own with the triangle's normal. */
	convertToFlatShadedMesh(): this {
		return this._changeVertices((data) => flattenFaces(data, this.hasReversedFaces));
	}

	/** Moves the vertices themselves; the mesh's own transform stays. */
	bakeTransformIntoVertices(matrix: Matrix): this {
		return this._changeVertices((data) => data.transform(matrix));
	}

	/** Moves the vertices to where they appear under the parent, and clears the mesh's own transform. */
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
			// Each triangle by itself: sub-meshes know theirs by their range of indices.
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

	/** One that covers everything, until others are made. */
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

	/** Parts stay while the new geometry still has them; one that covered everything goes on doing so. */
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

	/** Takes back an instance that was removed, into the scene too. */
	addInstance(instance: InstancedMesh): void {
		instance._joinSource();
		this.getScene().addMesh(instance);
	}

	/** The instance leaves the scene too. It stays whole and can be added again. */
	removeInstance(instance: InstancedMesh): void {
		instance._leaveSource();
		this.getScene().removeMesh(instance);
	}

	/** Instances without identity, as the renderer reads them; null when there are none. */
	get thinInstances(): ThinInstances | null {
		return this[inner].thinInstances;
	}

	get hasThinInstances(): boolean {
		return this.thinInstanceCount > 0;
	}

	get thinInstanceCount(): number {
		return this[inner].thinInstances?.count ?? 0;
	}

	/** The matrix is relative to the mesh. Gives the index of the (first) new one. */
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

	/** The bounds are measured again when they are next asked for. */
	thinInstanceRefreshBoundingInfo(): void {
		this._forgetLocalExtent();
	}

	protected override _measureLocalExtent(): Float64Array | null {
		const extent = super._measureLocalExtent();
		const thin = this[inner].thinInstances;
		return extent && thin && thin.count > 0 ? thin.measureExtent(extent) : extent;
	}

	// ── Levels of detail ──

	/** The farthest, coarsest level first. */
	getLODLevels(): LevelOfDetail[] {
		return this[inner].levels?.levels ?? noLevels;
	}

	/** From `distance` on, `mesh` is drawn instead of this one; null: nothing is. */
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

	/** What is drawn at this distance from the camera: this mesh, one of its levels, or nothing. */
	getLODAt(distance: number): Mesh | null {
		const { levels } = this[inner];
		return levels ? levels.meshAt(distance, this) : this;
	}

	/** The mesh of which this one is a level of detail. */
	get _masterMesh(): Mesh | null {
		return this[inner].masterMesh;
	}

	set _masterMesh(mesh: Mesh | null) {
		this[inner].masterMesh = mesh;
		this.getScene()._treeChanges.add(this);
	}

	// ── Skin ──

	/** The transform with which the mesh was fitted to its skeleton; see `Skeleton.needInitialSkinMatrix`. */
	getPoseMatrix(): Matrix {
		this[inner].poseMatrix ??= new Matrix();
		return this[inner].poseMatrix;
	}

	updatePoseMatrix(matrix: Matrix): void {
		this.getPoseMatrix().copyFrom(matrix);
	}

	// ── Geometry that comes later ──

	get delayLoadState(): number {
		return this[inner].delayLoadState;
	}

	set delayLoadState(state: number) {
		this[inner].delayLoadState = state;
	}

	/** The file that its geometry comes from. */
	get delayLoadingFile(): string | null {
		return this[inner].delayLoadingFile;
	}

	set delayLoadingFile(file: string | null) {
		this[inner].delayLoadingFile = file;
	}

	// ── Left by the parser until a whole scene is there ──

	/** See `linkLevelsOfDetail`. */
	get _waitingLevels(): WaitingLevels | null {
		return this[inner].waitingLevels;
	}

	set _waitingLevels(levels: WaitingLevels | null) {
		this[inner].waitingLevels = levels;
	}

	/** The mesh is to be frozen once it has its parent. */
	get _waitingFreezeWorldMatrix(): boolean {
		return this[inner].waitingFreeze;
	}

	set _waitingFreezeWorldMatrix(value: boolean) {
		this[inner].waitingFreeze = value;
	}

	// ── Copies ──

	/** Children are cloned too and named after the clone. */
	override clone(
		name: string,
		parent: Node | null = null,
		doNotCloneChildren = false,
		clonePhysics = true,
		copyThinInstances = false,
	): Mesh | null {
		// A subclass has the constructor of its base, so that its clones are of its own kind.
		const type = this.constructor as typeof Mesh;
		const clone = new type(name, this.getScene(), parent, this, doNotCloneChildren, clonePhysics);
		if (copyThinInstances) {
			clone[inner].thinInstances = this[inner].thinInstances?.clone() ?? null;
		}
		return clone;
	}

	private _copyFrom(source: Mesh): void {
		copyTransformNode(source, this);
		Object.assign(this, Object.fromEntries(clonedValues.map((name) => [name, source[name]])));
		this.overlayColor.copyFrom(source.overlayColor);
		if (source[inner].poseMatrix) {
			this.updatePoseMatrix(source[inner].poseMatrix);
		}
		source.geometry?.applyToMesh(this);
		this.subMeshes = [];
		for (const part of source.subMeshes) {
			new SubMesh(part.materialIndex, part.verticesStart, part.verticesCount, part.indexStart, part.indexCount, this);
		}
	}

	/** Makes a coarser mesh for each level, by the error that leaving out an edge would cause, without blocking the page. */
	simplify(levels: SimplificationLevel[], onSuccess?: (mesh: Mesh, level: number) => void): Promise<void> {
		return simplifyMesh(this, levels, onSuccess);
	}

	/** One mesh out of several, each where it stands in the world. Null when none of them has vertices. */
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

	/** Its instances and levels of detail end with it; a geometry leaves the scene with its last mesh. */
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
		// Not disposed: whoever has kept it can give it to another mesh.
		this._setGeometry(null);
		if (disposeMaterialAndTextures) {
			material?.dispose(false, true);
		}
	}
}

RegisterNodeType("Mesh", (name, scene) => new Mesh(name, scene));

RegisterClass("KORVALE.Mesh", Mesh);
