import { Geometry } from "../meshes/geometry.ts";
import { Mesh } from "../meshes/mesh.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/scene.ts";
import { bytesPerSplat } from "./splatData.ts";
import { buildSplatHull } from "./splatHull.ts";

/** Not enumerable: code that iterates over fields must not meet millions of numbers. */
const data = Symbol("splats");

export class GaussianSplattingMeshBase extends Mesh {
	override getClassName(): string {
		return "GaussianSplattingMeshBase";
	}

	override get _isDrawnAsMesh(): boolean {
		return false;
	}

	/** The bytes of what it shows. */
	get _shownSplats(): Uint8Array | null {
		return null;
	}

	get _shownHarmonics(): Uint8Array | null {
		return null;
	}
}

/**
 * Gaussian splats, captured from the real world: millions of small soft spots instead of surfaces.
 * Outside the scene's list it still serves those that show it elsewhere, see `GaussianSplattingCompoundMesh`.
 */
export class GaussianSplattingMesh extends GaussianSplattingMeshBase {
	[data]: { splats: Uint8Array | null; harmonics: Uint8Array[] | null; hull: Geometry | null } = {
		splats: null,
		harmonics: null,
		hull: null,
	};

	override getClassName(): string {
		return "GaussianSplattingMesh";
	}

	/** 32 bytes a splat, see splatData.ts. */
	get splatsData(): Uint8Array | null {
		return this[data].splats;
	}

	/** Spherical harmonics, by which colours change with the view direction: in the first block 3, 8 or 15 a splat, three bytes each about 128. */
	get shData(): Uint8Array[] | null {
		return this[data].harmonics;
	}

	get splatCount(): number {
		return Math.floor((this.splatsData?.length ?? 0) / bytesPerSplat);
	}

	override get _shownSplats(): Uint8Array | null {
		return this.splatsData;
	}

	override get _shownHarmonics(): Uint8Array | null {
		return this.shData?.[0] ?? null;
	}

	updateData(splats: Uint8Array, harmonics: Uint8Array[] | null = null): void {
		this[data] = { splats, harmonics, hull: null };
		this._getHull()?.applyToMesh(this);
	}

	/** For the pointer. All parts share it. */
	_getHull(): Geometry | null {
		const own = this[data];
		if (!own.hull && own.splats) {
			own.hull = new Geometry(`${this.id} hull`, this.getScene(), buildSplatHull(own.splats));
		}
		return own.hull;
	}

	/** With its bytes, for serializers. */
	override serialize(): PlainRecord {
		const { id, uniqueId, name, splatsData, shData } = this;
		return { type: "GaussianSplattingMesh", name, id, uniqueId, splatsData, shData };
	}

	/** Takes the record with its bytes. */
	static override Parse(record: PlainRecord, scene: Scene, _rootUrl?: string): GaussianSplattingMesh {
		const mesh = new GaussianSplattingMesh(record.name ?? "", scene);
		mesh.id = record.id ?? mesh.id;
		mesh.uniqueId = record.uniqueId ?? mesh.uniqueId;
		if (record.splatsData) {
			mesh.updateData(record.splatsData, record.shData ?? null);
		}
		return mesh;
	}
}

RegisterClass("KORVALE.GaussianSplattingMesh", GaussianSplattingMesh);
