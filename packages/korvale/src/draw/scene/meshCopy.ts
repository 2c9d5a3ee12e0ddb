import type { Camera } from "../../cameras/index.ts";
import type { Material } from "../../materials/index.ts";
import { Matrix } from "../../maths/matrix.ts";
import type { Vector3 } from "../../maths/vector3.ts";
import type { AbstractMesh, Mesh } from "../../meshes/index.ts";
import type { ThinInstances } from "../../meshes/thinInstances.ts";
import { turnToCamera } from "../../scene/transformNode.ts";
import type { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import { transformRows, ValueTable } from "../valueTable.ts";
import type { Bones } from "./boneTable.ts";
import type { DrawList, DrawnRange } from "./drawList.ts";
import type { GeometryCopy } from "./geometryCopy.ts";
import type { MaterialCopy } from "./materialCopy.ts";
import type { MeshGroup } from "./meshGroup.ts";
import { MeshLook } from "./meshLook.ts";
import type { CommonValues } from "./meshValues.ts";
import type { WorldSphere } from "./viewFrustum.ts";

export type TransformTable = ValueTable<(typeof transformRows.names)[number]>;

/** The part of a mesh that one material draws. Nearly all meshes have one. */
export class MeshPart {
	readonly copy: MeshCopy;
	readonly material: Material;
	/** The triangles that it draws, as a range of indices. */
	readonly start: number;
	readonly count: number;
	readonly materialCopy: MaterialCopy;
	/** State of its material when it was put into its group. */
	readonly materialVersion: number;
	readonly surface: SurfaceMaterial;
	readonly geometry: GeometryCopy;
	group: MeshGroup | null = null;
	/** Among the group's members. */
	index = 0;
	/** For transparent parts, as of the last frame. */
	depth = 0;
	private range: DrawnRange;
	private rangeVersion: number;

	constructor(copy: MeshCopy, { material, start, count }: WantedPart, materialCopy: MaterialCopy, geometry: GeometryCopy, traits: number) {
		this.copy = copy;
		this.material = material;
		this.start = start;
		this.count = count;
		this.materialCopy = materialCopy;
		this.surface = materialCopy.surfaceFor(traits);
		this.materialVersion = materialCopy.version;
		this.geometry = geometry;
		this.range = geometry.find(start, count);
		this.rangeVersion = geometry.version;
	}

	/** The range of its triangles in the group's geometry. */
	get drawnRange(): DrawnRange {
		if (this.rangeVersion !== this.geometry.version) {
			this.rangeVersion = this.geometry.version;
			this.range = this.geometry.find(this.start, this.count);
		}
		return this.range;
	}

	/** A transparent part that shows both sides draws its back faces first. */
	addSorted(list: DrawList): void {
		if (this.surface.variant.has("twofold")) {
			this.addTo(list, -1);
			this.addTo(list, 1);
		} else {
			this.addTo(list);
		}
	}

	/** `side`: -1 draws back faces only, 1 front faces, 0 both. */
	addTo(list: DrawList, side = 0): void {
		const { copy, materialCopy, drawnRange } = this;
		for (let entry = copy.firstTransform; entry < copy.firstTransform + copy.transformCount; entry++) {
			list.add(drawnRange, entry, materialCopy.entry, copy.meshEntry, side);
		}
	}
}

/** What a list of sub-meshes asks for. */
export interface WantedPart {
	material: Material;
	start: number;
	count: number;
}

const turned = new Matrix();

let lastNumber = 0;

/** The render proxy of a mesh: as it was drawn last. */
export class MeshCopy implements WorldSphere {
	readonly mesh: AbstractMesh;
	/** Distinguishes its entries from those of earlier meshes at the same index. The maximum that is still exact in a shader's float. */
	private readonly number = (lastNumber = (lastNumber % 16_000_000) + 1);
	/** Empty while it isn't drawn. */
	parts: MeshPart[] = [];
	look = new MeshLook();
	/** The mesh itself, or a level of detail. Null: it is too far away to be drawn. Undefined: it was hidden. */
	level: Mesh | null | undefined;
	/** Those that several cameras have seen last. */
	levels: WeakMap<Camera, Mesh | null> | null = null;
	/** With which its shadow was drawn. */
	visibility = 1;
	isMirrored = false;
	worldVersion = -1;
	thinVersion = -1;
	hiddenLights = "";
	/** The version of the light masks with which `hiddenLights` was computed. */
	masksVersion = -1;
	/** In the table of meshes. It is the mesh's own, or one that it shares with others. */
	meshEntry = 0;
	ownEntry: number | null = null;
	commonValues: CommonValues | null = null;
	bones: Bones | null = null;
	firstBone = 0;
	/** Its bounding sphere, in three.js world space. */
	x = 0;
	y = 0;
	z = 0;
	radius = 0;
	/** Whether the camera of the last frame saw it, if it was culled individually. */
	isInView = false;
	/** Holds its world matrix: one entry in the scene's table; those with many instances have a table of their own. */
	transforms: TransformTable | null = null;
	firstTransform = 0;
	transformCount = 0;
	/** Entries that it has taken from a table of its own. */
	private ownTransformCount = 0;

	constructor(mesh: AbstractMesh) {
		this.mesh = mesh;
	}

	acquireTransforms(common: TransformTable): void {
		const instances = this.look.shown!.thinInstances;
		if (this.look.hasInstances !== (this.transforms !== null && this.transforms !== common)) {
			this.releaseTransforms(common);
		}
		if (this.transforms === null) {
			this.transforms = this.look.hasInstances ? new ValueTable(transformRows) : common;
			this.firstTransform = this.look.hasInstances ? 0 : common.take();
			this.transformCount = 1;
			this.ownTransformCount = 0;
		}
		while (this.look.hasInstances && this.ownTransformCount < instances!.count) {
			this.transforms.take();
			this.ownTransformCount++;
		}
	}

	releaseTransforms(common: TransformTable): void {
		if (this.transforms === common) {
			common.giveBack(this.firstTransform);
		} else {
			this.transforms?.dispose();
		}
		this.transforms = null;
		this.transformCount = 0;
	}

	/** Writes its world matrices and bounds, as they are in three.js world space. `angles`: those of the camera. */
	writeTransforms(angles: Vector3): void {
		const { mesh, look, bones } = this;
		const { centerWorld, radiusWorld } = mesh.boundingInfo.boundingSphere;
		this.x = centerWorld.x;
		this.y = centerWorld.y;
		this.z = -centerWorld.z;
		this.radius = look.isNeverCulled ? Number.POSITIVE_INFINITY : radiusWorld;
		this.firstBone = bones?.first ?? 0;
		const instances = look.hasInstances ? look.shown!.thinInstances : null;
		this.thinVersion = instances?.version ?? -1;
		if (instances) {
			this.writeInstances(instances);
		} else if (look.billboardMode !== 0) {
			turnToCamera(turned.copyFrom(mesh.worldMatrix), look.billboardMode, angles);
			this.writeTransform(this.firstTransform, turned.m);
		} else {
			this.writeTransform(this.firstTransform, mesh.worldMatrix.m);
		}
	}

	private writeInstances({ matrices, count }: ThinInstances): void {
		this.transformCount = count;
		const [from, to] = [new Matrix(), new Matrix()];
		for (let index = 0; index < count; index++) {
			for (let at = 0; at < 16; at++) {
				from.m[at] = matrices[index * 16 + at]!;
			}
			this.writeTransform(index, from.multiplyToRef(this.mesh.worldMatrix, to).m);
		}
	}

	private writeTransform(entry: number, m: Float64Array): void {
		const table = this.transforms!; // drawn meshes have one
		// The world space of three.js is mirrored along z: the group handles clockwise triangles.
		const depth = this.look.isClockwise ? 1 : -1;
		table.write(entry, "x", m[0]!, m[4]!, m[8]!, m[12]!);
		table.write(entry, "y", m[1]!, m[5]!, m[9]!, m[13]!);
		table.write(entry, "z", m[2]! * depth, m[6]! * depth, m[10]! * depth, m[14]! * depth);
		table.write(entry, "bones", this.firstBone, this.number * depth, 0, 0);
	}
}
