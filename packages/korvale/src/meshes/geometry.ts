import type { FloatArray, IndicesArray, PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import { takeOut } from "../misc/takeOut.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Scene } from "../scene/index.ts";
import { boundsChanges } from "./boundsChanges.ts";
import { measureExtent } from "./extent.ts";
import { geometryFromRecord, vertexDataToRecord } from "./geometryRecord.ts";
import type { Mesh } from "./mesh.ts";
import { elementSizeOf, vertexKinds } from "./vertexBuffer.ts";
import type { VertexData } from "./vertexData.ts";

/** The data of one vertex kind. */
export interface VertexArray {
	data: Float32Array;
	/** Numbers for each vertex. */
	size: number;
	isUpdatable: boolean;
	/** Increases whenever the data is set. */
	version: number;
}

/** Not enumerable: code that iterates over a geometry's values must not reach a million numbers, or the scene. */
const inner = Symbol("inner");

interface GeometryInner {
	scene: Scene;
	meshes: Mesh[];
	arrays: Map<string, VertexArray>;
	indices: Uint32Array | null;
	indicesVersion: number;
	/** These two are read for each mesh in every frame. */
	vertexCount: number;
	indexCount: number;
	isDisposed: boolean;
	isUnlisted: boolean;
	/** Minimum and maximum, six numbers. */
	extent: Float64Array;
	extentVersion: number;
}

/** Vertex data that several meshes may share. */
export class Geometry {
	id: string;
	uniqueId = NextUniqueId();
	metadata: PlainRecord | null = null;
	/** Increases whenever any data is set. The renderer and the BVH for picking compare it. */
	version = 0;

	[inner]: GeometryInner;

	constructor(id: string, scene: Scene, vertexData?: VertexData | null, updatable = false, mesh?: Mesh | null) {
		this.id = id;
		this[inner] = {
			scene,
			meshes: [],
			arrays: new Map(),
			indices: null,
			indicesVersion: 0,
			vertexCount: 0,
			indexCount: 0,
			isDisposed: false,
			isUnlisted: false,
			extent: new Float64Array(6),
			extentVersion: -1,
		};
		if (vertexData) {
			this.setAllVerticesData(vertexData, updatable);
		}
		scene.addGeometry(this);
		if (mesh) {
			this.applyToMesh(mesh);
		}
	}

	getClassName(): string {
		return "Geometry";
	}

	getScene(): Scene {
		return this[inner].scene;
	}

	isDisposed(): boolean {
		return this[inner].isDisposed;
	}

	/** It was removed from the scene's list with its last mesh. The next mesh adds it again. */
	get _isUnlisted(): boolean {
		return this[inner].isUnlisted;
	}

	// ── Meshes with this geometry ──

	/** The meshes that use this geometry. */
	get meshes(): Mesh[] {
		return this[inner].meshes;
	}

	/** Replaces the mesh's geometry. The previous one is removed from the scene when no other mesh uses it. */
	applyToMesh(mesh: Mesh): void {
		mesh._setGeometry(this);
	}

	/** With `shouldDispose`, disposes the geometry if no mesh uses it any more. */
	releaseForMesh(mesh: Mesh, shouldDispose = false): void {
		if (mesh.geometry === this) {
			mesh._setGeometry(null, shouldDispose);
		} else if (shouldDispose && this.meshes.length === 0) {
			this.dispose();
		}
	}

	/** Only called by `Mesh._setGeometry`. A geometry without meshes keeps its data, because it may be applied again. */
	_join(mesh: Mesh): void {
		const own = this[inner];
		own.meshes.push(mesh);
		if (own.isUnlisted) {
			own.isUnlisted = false;
			own.scene.addGeometry(this);
		}
	}

	_leave(mesh: Mesh, shouldDispose: boolean): void {
		const own = this[inner];
		takeOut(own.meshes, mesh);
		if (own.meshes.length > 0 || own.isDisposed) {
			return;
		}
		if (shouldDispose) {
			this.dispose();
		} else {
			own.isUnlisted = true;
			own.scene.removeGeometry(this);
		}
	}

	/** A copy with the same data. */
	copy(id: string): Geometry {
		const copy = new Geometry(id, this.getScene());
		for (const [kind, { data, size, isUpdatable }] of this[inner].arrays) {
			copy.setVerticesData(kind, data.slice(), isUpdatable, size);
		}
		copy.setIndices(this.getIndices()?.slice() ?? null);
		return copy;
	}

	// ── Vertices ──

	getTotalVertices(): number {
		return this[inner].vertexCount;
	}

	getVerticesDataKinds(): string[] {
		return [...this[inner].arrays.keys()];
	}

	/** The array itself with its size and version, for code that reads it in every frame. */
	getVertexBuffer(kind: string): VertexArray | undefined {
		return this[inner].arrays.get(kind);
	}

	getVerticesData(kind: string, copy = true): Float32Array | null {
		const data = this[inner].arrays.get(kind)?.data;
		return data ? (copy ? data.slice() : data) : null;
	}

	getElementSize(kind: string): number {
		return this[inner].arrays.get(kind)?.size ?? vertexKinds.find((row) => row.kind === kind)?.size ?? 0;
	}

	isUpdatable(kind: string): boolean {
		return this[inner].arrays.get(kind)?.isUpdatable ?? false;
	}

	/** A `Float32Array` is used without a copy. Affects all meshes that share the geometry; their sub-meshes stay. */
	setVerticesData(kind: string, data: FloatArray, updatable = false, stride?: number): void {
		const own = this[inner];
		const array = data instanceof Float32Array ? data : new Float32Array(data);
		const vertexCount = kind === "position" ? array.length / 3 : this.getTotalVertices();
		own.arrays.set(kind, {
			data: array,
			size: stride ?? elementSizeOf(kind, array.length, vertexCount),
			isUpdatable: updatable,
			version: (own.arrays.get(kind)?.version ?? 0) + 1,
		});
		this._changed();
	}

	removeVerticesData(kind: string): void {
		if (this[inner].arrays.delete(kind)) {
			this._changed();
		}
	}

	/** Replaces everything. Removes vertex kinds that `data` doesn't have. */
	setAllVerticesData(data: VertexData, updatable = false): void {
		for (const { kind, field } of vertexKinds) {
			const array = data[field];
			if (array) {
				this.setVerticesData(kind, array, updatable);
			} else {
				this.removeVerticesData(kind);
			}
		}
		this.setIndices(data.indices);
	}

	// ── Triangles ──

	getTotalIndices(): number {
		return this[inner].indexCount;
	}

	/** The array itself: call `setIndices` after changing it. */
	getIndices(): Uint32Array | null {
		return this[inner].indices;
	}

	get indicesVersion(): number {
		return this[inner].indicesVersion;
	}

	setIndices(indices: IndicesArray | null, _totalVertices?: number): void {
		const own = this[inner];
		own.indices = indices === null || indices instanceof Uint32Array ? indices : Uint32Array.from(indices);
		own.indicesVersion++;
		this._changed();
	}

	/** Sub-meshes and bounds are updated when they are next used, because they compare `version`. */
	private _changed(): void {
		const own = this[inner];
		own.vertexCount = Math.floor((own.arrays.get("position")?.data.length ?? 0) / 3);
		own.indexCount = own.indices?.length ?? 0;
		this.version++;
		boundsChanges.count++;
	}

	/** Minimum and maximum of the positions: six numbers, or null without vertices. */
	get extent(): Float64Array | null {
		const own = this[inner];
		const positions = own.arrays.get("position");
		if (!positions || positions.data.length < 3) {
			return null;
		}
		if (own.extentVersion !== positions.version) {
			own.extentVersion = positions.version;
			measureExtent(positions.data, own.extent);
		}
		return own.extent;
	}

	// ── Files and the end ──

	/** The entry for `geometries.vertexData` in a file. */
	serializeVertexData(): PlainRecord {
		return vertexDataToRecord(this);
	}

	/** Creates a geometry from an entry of `geometries.vertexData`; null when it has no vertices. */
	static Parse(record: PlainRecord, scene: Scene, _rootUrl = ""): Geometry | null {
		return geometryFromRecord(record, scene);
	}

	dispose(): void {
		const own = this[inner];
		if (own.isDisposed) {
			return;
		}
		own.isDisposed = true;
		for (const mesh of own.meshes.slice()) {
			mesh._setGeometry(null);
		}
		own.scene.removeGeometry(this);
		own.arrays.clear();
		own.indices = null;
		this._changed();
	}
}

RegisterClass("KORVALE.Geometry", Geometry);
