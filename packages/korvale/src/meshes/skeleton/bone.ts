import { Matrix } from "../../maths/matrix.ts";
import { Quaternion } from "../../maths/quaternion.ts";
import { Vector3 } from "../../maths/vector3.ts";
import { Node } from "../../scene/node.ts";
import type { TransformNode } from "../../scene/transformNode.ts";
import type { Skeleton } from "./skeleton.ts";

const inner = Symbol("bone");
const turn = new Quaternion();

interface BoneInner {
	skeleton: Skeleton;
	node: TransformNode | null;
	/** As given, so that a file that is read and written again keeps its numbers; composed anew once a value changes. */
	local: Matrix;
	/** The values that `local` stands for. */
	seenPosition: Vector3;
	seenRotation: Vector3;
	seenQuaternion: Quaternion;
	seenScaling: Vector3;
	rest: Matrix;
	bind: Matrix;
	absoluteBind: Matrix;
	absoluteInverseBind: Matrix;
}

/**
 * A joint. Its world matrix is its absolute matrix: the place in the skeleton's space, which is that of the skinned
 * mesh. Times the mesh's world matrix it is the place in the world.
 */
export class Bone extends Node {
	position = new Vector3(0, 0, 0);
	/** The same turn twice: whichever is written, the other follows. */
	rotationQuaternion = new Quaternion();
	scaling = new Vector3(1, 1, 1);

	private _rotation = new Vector3(0, 0, 0);

	[inner]: BoneInner;

	constructor(
		name: string,
		skeleton: Skeleton,
		parentBone: Bone | null = null,
		localMatrix: Matrix | null = null,
		restMatrix: Matrix | null = null,
		bindMatrix: Matrix | null = null,
		index: number | null = null,
	) {
		super(name, skeleton.getScene());
		const local = localMatrix?.clone() ?? new Matrix();
		this[inner] = {
			skeleton,
			node: null,
			local,
			seenPosition: new Vector3(),
			seenRotation: new Vector3(),
			seenQuaternion: new Quaternion(),
			seenScaling: new Vector3(1, 1, 1),
			rest: restMatrix?.clone() ?? local.clone(),
			bind: bindMatrix?.clone() ?? local.clone(),
			absoluteBind: new Matrix(),
			absoluteInverseBind: new Matrix(),
		};
		this.setLocalMatrix(local);
		this.parent = parentBone;
		if (index === null || index < 0) {
			skeleton.bones.push(this);
		} else {
			skeleton.bones[index] = this;
		}
		this._updateAbsoluteBind();
	}

	override getClassName(): string {
		return "Bone";
	}

	getSkeleton(): Skeleton {
		return this[inner].skeleton;
	}

	getIndex(): number {
		return this[inner].skeleton.bones.indexOf(this);
	}

	getParent(): Bone | null {
		return this.parent as Bone | null; // bones hang under bones only
	}

	/** The bones right below this one. */
	get children(): Bone[] {
		return this.getChildren() as Bone[]; // only bones hang under bones
	}

	get rotation(): Vector3 {
		this._syncRotation();
		return this._rotation;
	}

	set rotation(rotation: Vector3) {
		this._rotation.copyFrom(rotation);
		this._syncRotation();
	}

	private _syncRotation(): void {
		const own = this[inner];
		if (!this._rotation.equals(own.seenRotation)) {
			this.rotationQuaternion.copyFrom(this._rotation.toQuaternion());
		} else if (!this.rotationQuaternion.equals(own.seenQuaternion)) {
			this.rotationQuaternion.toEulerAnglesToRef(this._rotation);
		} else {
			return;
		}
		own.seenRotation.copyFrom(this._rotation);
		own.seenQuaternion.copyFrom(this.rotationQuaternion);
		Matrix.Compose(this.scaling, this.rotationQuaternion, this.position, own.local);
	}

	// ── Matrices ──

	/** The bone's placement relative to its parent bone, as its values say now. */
	getLocalMatrix(): Matrix {
		const own = this[inner];
		if (own.node) {
			// What stands above the node stands above the skinned mesh too, and is no part of the skeleton's space.
			const { position, rotation, rotationQuaternion, scaling } = own.node;
			this.position.copyFrom(position);
			this.scaling.copyFrom(scaling);
			this.rotationQuaternion.copyFrom(rotationQuaternion ?? Quaternion.FromEulerAngles(rotation.x, rotation.y, rotation.z, turn));
		}
		this._syncRotation();
		if (!this.position.equals(own.seenPosition) || !this.scaling.equals(own.seenScaling)) {
			own.seenPosition.copyFrom(this.position);
			own.seenScaling.copyFrom(this.scaling);
			Matrix.Compose(this.scaling, this.rotationQuaternion, this.position, own.local);
		}
		return own.local;
	}

	setLocalMatrix(matrix: Matrix): void {
		const own = this[inner];
		own.local.copyFrom(matrix);
		matrix.decompose(this.scaling, this.rotationQuaternion, this.position);
		this.rotationQuaternion.toEulerAnglesToRef(this._rotation);
		own.seenPosition.copyFrom(this.position);
		own.seenScaling.copyFrom(this.scaling);
		own.seenQuaternion.copyFrom(this.rotationQuaternion);
		own.seenRotation.copyFrom(this._rotation);
	}

	/** The pose in which the skeleton stands when nothing moves it. */
	getRestMatrix(): Matrix {
		return this[inner].rest;
	}

	setRestMatrix(matrix: Matrix): void {
		this[inner].rest.copyFrom(matrix);
	}

	returnToRest(): void {
		this.setLocalMatrix(this[inner].rest);
	}

	/** The pose in which the skin was fitted, relative to the parent bone. */
	getBindMatrix(): Matrix {
		return this[inner].bind;
	}

	/** `updateAbsolute`: also for all bones below. `updateLocal`: the bone takes this pose. */
	setBindMatrix(matrix: Matrix, updateAbsolute = true, updateLocal = true): void {
		this[inner].bind.copyFrom(matrix);
		if (updateLocal) {
			this.setLocalMatrix(matrix);
		}
		if (updateAbsolute) {
			this._updateAbsoluteBind();
		}
	}

	private _updateAbsoluteBind(): void {
		const own = this[inner];
		const parent = this.getParent();
		own.absoluteBind.copyFrom(own.bind);
		if (parent) {
			own.bind.multiplyToRef(parent[inner].absoluteBind, own.absoluteBind);
		}
		own.absoluteBind.invertToRef(own.absoluteInverseBind);
		own.skeleton._markBindChanged();
		for (const child of this.children) {
			child._updateAbsoluteBind();
		}
	}

	getAbsoluteInverseBindMatrix(): Matrix {
		return this[inner].absoluteInverseBind;
	}

	/** The place in the skeleton's space. */
	getAbsoluteMatrix(): Matrix {
		return this.getWorldMatrix();
	}

	/** In the skeleton's space; in the world when the skinned mesh is given. */
	getAbsolutePosition(mesh: TransformNode | null = null): Vector3 {
		const position = this.getAbsoluteMatrix().getTranslation();
		return mesh ? Vector3.TransformPoint(position, mesh.getWorldMatrix()) : position;
	}

	protected override _composeLocal(result: Matrix): void {
		result.copyFrom(this.getLocalMatrix());
	}

	// ── Linked node ──

	/** From now on the bone takes its place from this node, so animating the node animates the bone. */
	linkTransformNode(node: TransformNode | null): void {
		this[inner].node = node;
	}

	getTransformNode(): TransformNode | null {
		return this[inner].node;
	}
}
