import type { Material } from "../materials/index.ts";
import { Color3 } from "../maths/color.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { ListName } from "../scene/index.ts";
import { service } from "../scene/services.ts";
import { stopUnworn } from "../scene/sharedJoints.ts";
import { TransformNode } from "../scene/transformNode.ts";
import { BoundingInfo } from "./boundingInfo.ts";
import { boundsChanges } from "./boundsChanges.ts";
import { deformPositions, isDeformed } from "./deformation.ts";
import { measureExtent } from "./extent.ts";
import type { Geometry } from "./geometry.ts";
import type { MorphTargetManager } from "./skeleton/morphTargetManager.ts";
import type { Skeleton } from "./skeleton/skeleton.ts";
import type { SubMesh } from "./subMesh.ts";

/**
 * References to other objects, which are not enumerable, because the animation prompt iterates over a mesh's fields and must not
 * reach vertex arrays or bones.
 */
export const meshLinks = Symbol("mesh links");

class MeshLinks {
	bounds: BoundingInfo | null = null;
	/** The values from which `bounds` was computed. */
	boundsGeometry: Geometry | null = null;
	boundsGeometryVersion = -1;
	boundsWorldVersion = -1;
}

export interface BoundsOptions {
	/** Includes the current pose of the mesh. */
	applySkeleton?: boolean;
	applyMorph?: boolean;
	/** Has no effect, because picking always updates its own copy of the positions. Accepted for compatibility. */
	updatePositionsCache?: boolean;
}

const noPosition = Vector3.Zero();
const scratchExtent = new Float64Array(6);

/** Base class of all meshes, including instances. */
export abstract class AbstractMesh extends TransformNode {
	static readonly BILLBOARDMODE_NONE = 0;
	static readonly BILLBOARDMODE_X = 1;
	static readonly BILLBOARDMODE_Y = 2;
	static readonly BILLBOARDMODE_Z = 4;
	static readonly BILLBOARDMODE_ALL = 7;

	isVisible = true;
	isPickable = true;
	/** Also drawn when its bounds are outside of the view. */
	alwaysSelectAsActiveMesh = false;
	/** Only drawn by cameras with one of the same bits. */
	layerMask = 0x0fffffff;
	renderOverlay = false;
	overlayAlpha = 0.5;
	overlayColor = new Color3(1, 0, 0);

	/** Opacity of the whole mesh, from 0 to 1. */
	abstract visibility: number;
	abstract receiveShadows: boolean;
	/** Whether `moveWithCollisions` stops at the mesh. */
	abstract checkCollisions: boolean;
	/**
	 * Which side of the triangles is the front, unless the material defines it: `Material.ClockWiseSideOrientation` (0) is the
	 * side on which the vertices are in clockwise order, as in glTF files below their mirrored root; null is the other one.
	 */
	abstract sideOrientation: number | null;
	abstract material: Material | null;
	abstract skeleton: Skeleton | null;
	abstract morphTargetManager: MorphTargetManager | null;
	abstract subMeshes: SubMesh[];
	abstract get geometry(): Geometry | null;

	[meshLinks] = new MeshLinks();

	override get _listName(): ListName {
		return "meshes";
	}

	override getClassName(): string {
		return "AbstractMesh";
	}

	get isAnInstance(): boolean {
		return false;
	}

	/** False for meshes whose geometry only provides bounds, because another part of the renderer draws them. */
	get _isDrawnAsMesh(): boolean {
		return true;
	}

	/** Only drawn as a level of detail, instead of another mesh. */
	get isBlocked(): boolean {
		return false;
	}

	/** Moves the mesh in world space until it collides with a mesh with `checkCollisions`. */
	moveWithCollisions(offset: Vector3): void {
		service("moveWithCollisions")(this, offset);
	}

	/** Whether the vertices of triangles are in clockwise order when seen from the front. */
	get hasReversedFaces(): boolean {
		return (this.material?.sideOrientation ?? this.sideOrientation) === 0;
	}

	// ── Geometry ──

	getTotalVertices(): number {
		return this.geometry?.getTotalVertices() ?? 0;
	}

	getTotalIndices(): number {
		return this.geometry?.getTotalIndices() ?? 0;
	}

	getIndices(): Uint32Array | null {
		return this.geometry?.getIndices() ?? null;
	}

	/** A copy, so that it can be changed and set again. */
	getVerticesData(kind: string, copy = true): Float32Array | null {
		return this.geometry?.getVerticesData(kind, copy) ?? null;
	}

	isVerticesDataPresent(kind: string): boolean {
		return this.geometry?.getVertexBuffer(kind) !== undefined;
	}

	// ── Bounds ──

	/** False for a mesh without vertices. */
	get hasBoundingInfo(): boolean {
		return this[meshLinks].bounds !== null || this.getTotalVertices() > 0;
	}

	/** Always matches the geometry and the world matrix of the mesh. Returns the same object every time. */
	getBoundingInfo(): BoundingInfo {
		this.getWorldMatrix();
		return this.boundingInfo;
	}

	/** The bounds of the last frame or `getWorldMatrix` call, without checking whether the mesh has moved. */
	get boundingInfo(): BoundingInfo {
		const own = this[meshLinks];
		const geometry = this.geometry;
		own.bounds ??= new BoundingInfo(noPosition, noPosition);
		if (own.boundsGeometry !== geometry || (geometry !== null && own.boundsGeometryVersion !== geometry.version)) {
			this._setLocalExtent(this._measureLocalExtent());
		}
		if (own.boundsWorldVersion !== this.worldVersion) {
			own.boundsWorldVersion = this.worldVersion;
			own.bounds.update(this.worldMatrix);
		}
		return own.bounds;
	}

	/** Computes the bounds again, optionally with bones and morph targets. The result is used until the geometry changes. */
	refreshBoundingInfo(options: BoundsOptions = {}): this {
		const { applySkeleton = false, applyMorph = false } = options;
		const isMoved = isDeformed(this, applySkeleton, applyMorph);
		const positions = isMoved ? deformPositions(this, applySkeleton, applyMorph) : null;
		this._setLocalExtent(positions ? measureExtent(positions, scratchExtent) : this._measureLocalExtent());
		return this;
	}

	protected _measureLocalExtent(): Float64Array | null {
		return this.geometry?.extent ?? null;
	}

	protected _forgetLocalExtent(): void {
		this[meshLinks].boundsGeometryVersion = -1;
		boundsChanges.count++;
	}

	/** Sets the local bounds until the geometry changes. */
	_setLocalExtent(extent: ArrayLike<number> | null): void {
		const own = this[meshLinks];
		boundsChanges.count++;
		own.boundsGeometry = this.geometry;
		own.boundsGeometryVersion = this.geometry?.version ?? -1;
		own.boundsWorldVersion = -1;
		own.bounds ??= new BoundingInfo(noPosition, noPosition);
		if (extent) {
			own.bounds._setExtent(extent[0]!, extent[1]!, extent[2]!, extent[3]!, extent[4]!, extent[5]!);
		} else {
			own.bounds._setExtent(0, 0, 0, 0, 0, 0);
		}
	}

	/** The bounding box, in world space, of this mesh and everything below it that has vertices. Without any, the position of the mesh. */
	getHierarchyBoundingVectors(includeDescendants = true, predicate?: (mesh: AbstractMesh) => boolean): { min: Vector3; max: Vector3 } {
		const meshes: AbstractMesh[] = includeDescendants ? [this, ...this.getChildMeshes()] : [this];
		let min: Vector3 | null = null;
		let max: Vector3 | null = null;
		for (const mesh of meshes) {
			if (mesh.getTotalVertices() === 0 || (predicate && !predicate(mesh))) {
				continue;
			}
			const { minimumWorld, maximumWorld } = mesh.getBoundingInfo().boundingBox;
			min = min ? Vector3.Minimize(min, minimumWorld) : minimumWorld.clone();
			max = max ? Vector3.Maximize(max, maximumWorld) : maximumWorld.clone();
		}
		return { min: min ?? this.getAbsolutePosition(), max: max ?? this.getAbsolutePosition() };
	}

	/** Otherwise, these lists would keep the mesh in memory, and its id in files. Not needed when the whole scene is disposed. */
	private _leaveShadowMaps(): void {
		const scene = this.getScene();
		for (const light of scene.isDisposed ? [] : scene.lights) {
			for (const generator of light.getShadowGenerators()?.values() ?? []) {
				generator.removeShadowCaster(this, false);
			}
		}
	}

	override dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		if (this.isDisposed()) {
			return;
		}
		this._leaveShadowMaps();
		for (const system of this.getScene().particleSystems.filter(({ emitter }) => emitter === this)) {
			system.dispose();
		}
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
		if (this.skeleton) {
			stopUnworn(this.skeleton);
		}
		// Code that still has a reference to the mesh must not keep its data in memory.
		this[meshLinks].boundsGeometry = null;
	}
}
