import { Animation } from "../../animations/animation.ts";
import { CopyRecord, type FloatArray, type PlainRecord } from "../../misc/plainRecord.ts";
import { Tools } from "../../misc/tools.ts";
import { NextUniqueId } from "../../misc/uniqueId.ts";
import type { Scene } from "../../scene/index.ts";
import type { AbstractMesh } from "../abstractMesh.ts";
import { toPlainNumbers } from "../geometryRecord.ts";

/** Vertex kinds that a target can move, with their fields and keys here and their names in a geometry. */
const morphKinds = [
	{ key: "positions", kind: "position" },
	{ key: "normals", kind: "normal" },
	{ key: "tangents", kind: "tangent" },
	{ key: "uvs", kind: "uv" },
	{ key: "uv2s", kind: "uv2" },
] as const;

export type MorphKey = (typeof morphKinds)[number]["key"];

const arrays = Symbol("arrays");

/**
 * Another shape of a mesh's vertices. Its arrays are whole ones like the mesh's own, not differences; at influence 1
 * the mesh has this shape.
 */
export class MorphTarget {
	name: string;
	id = Tools.RandomId();
	uniqueId = NextUniqueId();
	influence: number;
	metadata: PlainRecord | null = null;
	animations: Animation[] = [];
	/** Counts up whenever an array is assigned, and with the manager's `synchronize`. */
	version = 0;

	[arrays]: Partial<Record<MorphKey, Float32Array | null>> = {};

	constructor(name: string, influence = 0, _scene: Scene | null = null) {
		this.name = name;
		this.influence = influence;
	}

	getClassName(): string {
		return "MorphTarget";
	}

	/** Views over a file's bytes are taken as they are, without a copy. */
	private _setArray(key: MorphKey, data: FloatArray | null | undefined): void {
		this[arrays][key] = data?.length ? (data instanceof Float32Array ? data : new Float32Array(data)) : null;
		this.version++;
	}

	get positions(): Float32Array | null {
		return this[arrays].positions ?? null;
	}

	set positions(data: FloatArray | null) {
		this._setArray("positions", data);
	}

	get normals(): Float32Array | null {
		return this[arrays].normals ?? null;
	}

	set normals(data: FloatArray | null) {
		this._setArray("normals", data);
	}

	get tangents(): Float32Array | null {
		return this[arrays].tangents ?? null;
	}

	set tangents(data: FloatArray | null) {
		this._setArray("tangents", data);
	}

	get uvs(): Float32Array | null {
		return this[arrays].uvs ?? null;
	}

	set uvs(data: FloatArray | null) {
		this._setArray("uvs", data);
	}

	get uv2s(): Float32Array | null {
		return this[arrays].uv2s ?? null;
	}

	set uv2s(data: FloatArray | null) {
		this._setArray("uv2s", data);
	}

	clone(): MorphTarget {
		const clone = new MorphTarget(this.name, this.influence);
		for (const { key } of morphKinds) {
			clone[key] = this[key]?.slice() ?? null;
		}
		clone.metadata = CopyRecord(this.metadata);
		clone.animations = (this.animations ?? []).map((animation) => animation.clone());
		return clone;
	}

	/** `withShape` false leaves the arrays out, for files that store them separately. */
	serialize(withShape = true): PlainRecord {
		const record: PlainRecord = { name: this.name, id: this.id, uniqueId: this.uniqueId, influence: this.influence };
		for (const { key } of morphKinds) {
			const data = withShape ? this[key] : null;
			if (data) {
				record[key] = toPlainNumbers(data);
			}
		}
		if (this.metadata) {
			record.metadata = CopyRecord(this.metadata);
		}
		if (this.animations?.length) {
			record.animations = this.animations.map((animation) => animation.serialize());
		}
		return record;
	}

	static Parse(record: PlainRecord, scene: Scene | null = null): MorphTarget {
		const target = new MorphTarget(record.name ?? "", record.influence ?? 0, scene);
		target.id = record.id ?? target.id;
		target.uniqueId = record.uniqueId ?? target.uniqueId;
		for (const { key } of morphKinds) {
			target[key] = record[key] ?? null;
		}
		target.metadata = CopyRecord(record.metadata ?? null);
		target.animations = (record.animations ?? []).map(Animation.Parse);
		return target;
	}

	/** The present shape of a mesh. */
	static FromMesh(mesh: AbstractMesh, name = mesh.name, influence = 0): MorphTarget {
		const target = new MorphTarget(name, influence);
		for (const { key, kind } of morphKinds) {
			target[key] = mesh.getVerticesData(kind);
		}
		return target;
	}
}
