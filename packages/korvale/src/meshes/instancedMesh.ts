import type { Material } from "../materials/index.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { takeOut } from "../misc/takeOut.ts";
import { type Clones, placeClone } from "../scene/clones.ts";
import type { Node } from "../scene/index.ts";
import { copyTransformNode, readTransformRecord } from "../scene/transformNode.ts";
import { AbstractMesh } from "./abstractMesh.ts";
import type { Geometry } from "./geometry.ts";
import type { Mesh } from "./mesh.ts";
import type { MorphTargetManager } from "./skeleton/morphTargetManager.ts";
import type { Skeleton } from "./skeleton/skeleton.ts";
import type { SubMesh } from "./subMesh.ts";

const inner = Symbol("instance");

/** All other values are those of the source, or temporary, like an overlay. In the order in which files have them. */
const ownValues = ["isVisible", "isPickable", "checkCollisions", "alwaysSelectAsActiveMesh", "layerMask"] as const;

/**
 * Draws a mesh again with another transform. An instance has its own transform, visibility and ids. Everything else belongs to
 * its source, so setting it here changes the source and all its instances.
 */
export class InstancedMesh extends AbstractMesh {
	[inner]: { source: Mesh; isInSource: boolean; checkCollisions: boolean | null };

	constructor(name: string, source: Mesh) {
		super(name, source.getScene());
		this[inner] = { source, isInSource: false, checkCollisions: null };
		this.layerMask = source.layerMask;
		this._joinSource();
	}

	override getClassName(): string {
		return "InstancedMesh";
	}

	override get isAnInstance(): boolean {
		return true;
	}

	get sourceMesh(): Mesh {
		return this[inner].source;
	}

	/** That of the source until it is set. */
	get checkCollisions(): boolean {
		return this[inner].checkCollisions ?? this.sourceMesh.checkCollisions;
	}

	set checkCollisions(value: boolean) {
		this[inner].checkCollisions = value;
	}

	get visibility(): number {
		return this.sourceMesh.visibility;
	}

	set visibility(value: number) {
		this.sourceMesh.visibility = value;
	}

	get receiveShadows(): boolean {
		return this.sourceMesh.receiveShadows;
	}

	set receiveShadows(value: boolean) {
		this.sourceMesh.receiveShadows = value;
	}

	get sideOrientation(): number | null {
		return this.sourceMesh.sideOrientation;
	}

	set sideOrientation(value: number | null) {
		this.sourceMesh.sideOrientation = value;
	}

	get material(): Material | null {
		return this.sourceMesh.material;
	}

	set material(material: Material | null) {
		this.sourceMesh.material = material;
	}

	get skeleton(): Skeleton | null {
		return this.sourceMesh.skeleton;
	}

	set skeleton(skeleton: Skeleton | null) {
		this.sourceMesh.skeleton = skeleton;
	}

	get morphTargetManager(): MorphTargetManager | null {
		return this.sourceMesh.morphTargetManager;
	}

	set morphTargetManager(manager: MorphTargetManager | null) {
		this.sourceMesh.morphTargetManager = manager;
	}

	get subMeshes(): SubMesh[] {
		return this.sourceMesh.subMeshes;
	}

	set subMeshes(subMeshes: SubMesh[]) {
		this.sourceMesh.subMeshes = subMeshes;
	}

	get geometry(): Geometry | null {
		return this.sourceMesh.geometry;
	}

	/** While the geometry is loading, only the source knows its size, from its record. */
	protected override _measureLocalExtent(): Float64Array | null {
		const extent = super._measureLocalExtent();
		if (extent) {
			return extent;
		}
		const { minimum, maximum } = this.sourceMesh.boundingInfo;
		return Float64Array.of(...minimum.asArray(), ...maximum.asArray());
	}

	// ── Keeps the source's list of instances up to date with the scene's list of meshes ──

	override _listedChanged(isListed: boolean): void {
		super._listedChanged(isListed);
		// First called by the constructor of the base class, before the source is set.
		if (this[inner]) {
			isListed ? this._joinSource() : this._leaveSource();
		}
	}

	_joinSource(): void {
		const own = this[inner];
		if (!own.isInSource) {
			own.isInSource = true;
			own.source.instances.push(this);
		}
	}

	_leaveSource(): void {
		const own = this[inner];
		if (own.isInSource) {
			own.isInSource = false;
			takeOut(own.source.instances, this);
		}
	}

	/** Draws another mesh from now on. */
	_changeSource(source: Mesh): void {
		const wasInSource = this[inner].isInSource;
		this._leaveSource();
		this[inner].source = source;
		if (wasInSource) {
			this._joinSource();
		}
	}

	// ── Copies, files and the end ──

	/** Another instance of the same source, or of its clone if that is cloned along. */
	override clone(name: string, parent: Node | null = null, doNotCloneChildren = false, clonePhysics = true): InstancedMesh {
		const clone = new InstancedMesh(name, this.sourceMesh);
		copyTransformNode(this, clone, clonePhysics);
		for (const name of ownValues) {
			clone[name] = this[name] as never; // the same field of the same class
		}
		clone[inner].checkCollisions = this[inner].checkCollisions;
		placeClone(this, clone, parent, doNotCloneChildren, clonePhysics);
		return clone;
	}

	override _joinClones(_source: Node, clones: Clones): void {
		const source = clones.get(this.sourceMesh) as Mesh | InstancedMesh | undefined; // the editor copies meshes as instances
		if (source && !source.isAnInstance) {
			this._changeSource(source as Mesh);
		}
	}

	/** Saved in the `instances` of its source's record. */
	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		for (const name of ownValues) {
			record[name] = this[name];
		}
		record.checkCollisions = this[inner].checkCollisions === true;
		return record;
	}

	/** Applies a record of `serialize` to a new instance of the source. */
	static _FromRecord(record: PlainRecord, source: Mesh): InstancedMesh {
		const instance = new InstancedMesh(record.name ?? "", source);
		readTransformRecord(instance, record);
		for (const name of ownValues) {
			instance[name] = (record[name] ?? instance[name]) as never; // written from the same field
		}
		instance[inner].checkCollisions = record.checkCollisions || null;
		return instance;
	}

	override dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		this._leaveSource();
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}
}
