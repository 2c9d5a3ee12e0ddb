import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterNodeType } from "../misc/registries.ts";
import type { Node } from "../scene/index.ts";
import { GroundHeights } from "./groundHeights.ts";
import { Mesh } from "./mesh.ts";

const heights = Symbol("heights");

/** A level or hilly ground that can tell its height at any point. */
export class GroundMesh extends Mesh {
	width = 1;
	height = 1;
	/** Cells along x. */
	subdivisions = 1;
	/** Cells along z, when they are other than along x. */
	subdivisionsY: number | null = null;

	[heights]: { grid: GroundHeights; version: number } | null = null;

	override getClassName(): string {
		return "GroundMesh";
	}

	/** The next query reads the heights again, as it does by itself when the geometry has changed. Rebuilding a ground stays quick. */
	updateCoordinateHeights(): this {
		this[heights] = null;
		return this;
	}

	private _readHeights(): GroundHeights | null {
		const version = this.geometry?.version ?? 0;
		if (this[heights]?.version !== version) {
			const positions = this.getVerticesData("position", false);
			this[heights] = positions && { grid: new GroundHeights(positions, this.getIndices()), version };
		}
		return this[heights]?.grid ?? null;
	}

	/** The world height of the ground above or below a point; 0 beside it. */
	getHeightAtCoordinates(x: number, z: number): number {
		return this._readHeights()?.heightAt(x, z, this.getWorldMatrix()) ?? 0;
	}

	override clone(name: string, parent: Node | null = null, ...rest: [boolean?, boolean?, boolean?]): GroundMesh | null {
		const clone = super.clone(name, parent, ...rest) as GroundMesh; // clones are of their source's class
		for (const value of ["width", "height", "subdivisions", "subdivisionsY"] as const) {
			clone[value] = this[value] as never;
		}
		return clone;
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.width = this.width;
		record.height = this.height;
		record.subdivisions = this.subdivisions;
		if (this.subdivisionsY !== null) {
			record.subdivisionsY = this.subdivisionsY;
		}
		return record;
	}

	override _readRecord(record: PlainRecord): void {
		this.width = record.width ?? this.width;
		this.height = record.height ?? this.height;
		this.subdivisions = record.subdivisions ?? this.subdivisions;
		this.subdivisionsY = record.subdivisionsY ?? null;
	}
}

RegisterNodeType("GroundMesh", (name, scene) => new GroundMesh(name, scene));
