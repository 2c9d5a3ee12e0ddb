import type { Material } from "../materials/index.ts";
import { Color3 } from "../maths/color.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { ListName } from "../scene/index.ts";
import { service } from "../scene/services.ts";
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
 * What a mesh refers to, off its enumerable fields: the animation prompt walks those and must not meet vertex arrays
 * or bones.
 */
export const meshLinks = Symbol("mesh links");

class MeshLinks {
	bounds: BoundingInfo | null = null;
	/** What `bounds` was made of. */
	boundsGeometry: Geometry | null = null;
	boundsGeometryVersion = -1;
	boundsWorldVersion = -1;
}

export interface BoundsOptions {
	/** Measures the mesh as its bones hold it at present. */
	applySkeleton?: boolean;
	applyMorph?: boolean;
	/** Picking always keeps its own copy of the positions up to date; taken for callers that ask for it. */
	updatePositionsCache?: boolean;
}

const noPosition = Vector3.Zero();
const scratchExtent = new Float64Array(6);

/** What all kinds of meshes have in common, instances included. */
export abstract class AbstractMesh extends TransformNode {
	static readonly BILLBOARDMODE_NONE = 0;
	static readonly BILLBOARDMODE_X = 1;
	static readonly BILLBOARDMODE_Y = 2;
	static readonly BILLBOARDMODE_Z = 4;
	static readonly BILLBOARDMODE_ALL = 7;

	isVisible = true;
	isPickable = true;
	checkCollisions = false;
	/** Drawn even when its bounds lie outside the view. */
	alwaysSelectAsActiveMesh = false;
	/** Drawn by the cameras that have one of these bits too. */
	layerMask = 0x0fffffff;
	renderOverlay = false;
	overlayAlpha = 0.5;
	overlayColor = new Color3(1, 0, 0);

	/** Alpha of the whole mesh, from 0 to 1. */
	abstract visibility: number;
	abstract receiveShadows: boolean;
	/**
	 * Which side of the triangles is the front when the material doesn't say: `Material.ClockWiseSideOrientation` (0) is the
	 * side from which the vertices run clockwise, as in glTF files under their mirrored root; null is the other one.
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

	/** False for kinds whose geometry only gives the bounds of what another part of the renderer draws. */
	get _isDrawnAsMesh(): boolean {
		return true;
	}

	/** Drawn only instead of another mesh, as one of its levels of detail. */
	get isBlocked(): boolean {
		return false;
	}

	/** Moves by an offset in the world, as far as the meshes with `checkCollisions` let it. */
	moveWithCollisions(offset: Vector3): void {
		service("moveWithCollisions")(this, offset);
	}

	/** The triangles' vertices run clockwise when seen from the front. */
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

	/** Up to date with the geometry and with the mesh's world matrix. The same object every time. */
	getBoundingInfo(): BoundingInfo {
		this.getWorldMatrix();
		return this.boundingInfo;
	}

	/** The bounds as of the last render or `getWorldMatrix`, without looking whether the mesh has moved. */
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

	/** Measures the mesh again, deformed or not. The result stays until the geometry changes. */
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

	/** Gives the local box; it stays until the geometry changes. */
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

	/** The world box of this mesh and all below it that have vertices; the mesh's own position when none has. */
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

	/** Their lists would keep it in memory, and its id in files. When the whole scene ends they go too. */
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
		// Whoever still holds the mesh must not keep all that it was made of.
		this[meshLinks].boundsGeometry = null;
	}
}
