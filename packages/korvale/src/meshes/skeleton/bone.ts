import { composeInto, Matrix, writeProduct } from "../../maths/matrix.ts";
import { Quaternion } from "../../maths/quaternion.ts";
import { Vector3 } from "../../maths/vector3.ts";
import { links, Node } from "../../scene/node.ts";
import type { TransformNode } from "../../scene/transformNode.ts";
import { writeRotation } from "../../scene/writeRotation.ts";
import type { Skeleton } from "./skeleton.ts";

const inner = Symbol("bone");
const scratchRotation = new Quaternion();

interface BoneInner {
	skeleton: Skeleton;
	node: TransformNode | null;
	/** The id of a node that a file names, and that isn't there: it may come later, or once its own file is repaired. */
	missingNode: string | undefined;
	/** As given, so that a file that is read and written again keeps its numbers; composed anew once a value has changed. */
	local: Matrix;
	isLocalOld: boolean;
	/** Counts up whenever position, quaternion or scaling change. */
	localVersion: number;
	/** The version that the world matrix was made of. */
	usedLocal: number;
	/** The angles as they were when they agreed with this quaternion. */
	seenRotation: Vector3;
	/** Code has read the vector of angles, and may change it in place at any time. */
	areAnglesLent: boolean;
	rotationOf: Quaternion;
	rest: Matrix;
	bind: Matrix;
	absoluteBind: Matrix;
	absoluteInverseBind: Matrix;
}

/**
 * A joint. Its world matrix is its absolute matrix: its transform in the skeleton's space, which is that of the skinned
 * mesh. Times the mesh's world matrix it is the bone's transform in the world.
 */
export class Bone extends Node {
	position = new Vector3(0, 0, 0);
	/** The same rotation twice: whichever is written, the other follows. */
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
			missingNode: undefined,
			local,
			isLocalOld: false,
			localVersion: 0,
			usedLocal: -1,
			seenRotation: new Vector3(),
			areAnglesLent: false,
			rotationOf: new Quaternion(),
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

	/** Worked out only when asked: animations write quaternions. */
	get rotation(): Vector3 {
		const own = this[inner];
		own.areAnglesLent = true;
		this._takeRotation();
		if (!this.rotationQuaternion.equals(own.rotationOf)) {
			own.rotationOf.copyFrom(this.rotationQuaternion);
			own.seenRotation.copyFrom(this.rotationQuaternion.toEulerAnglesToRef(this._rotation));
		}
		return this._rotation;
	}

	set rotation(rotation: Vector3) {
		this._rotation.copyFrom(rotation);
		this._takeRotation();
	}

	/** Someone may have written an angle. */
	private _takeRotation(): void {
		const own = this[inner];
		const { x, y, z } = this._rotation;
		const seen = own.seenRotation;
		if (x !== seen.x || y !== seen.y || z !== seen.z) {
			seen.set(x, y, z);
			Quaternion.FromEulerAngles(x, y, z, this.rotationQuaternion);
			own.rotationOf.copyFrom(this.rotationQuaternion);
		}
	}

	// ── Matrices ──

	/** The bone's transform relative to its parent bone, as its values say now. */
	getLocalMatrix(): Matrix {
		const own = this[inner];
		this._takeValues();
		if (own.isLocalOld) {
			own.isLocalOld = false;
			Matrix.Compose(this.scaling, this.rotationQuaternion, this.position, own.local);
		}
		return own.local;
	}

	/** Looks whether the bone has moved in its parent. */
	private _takeValues(): void {
		const own = this[inner];
		if (own.node) {
			// What stands above the node stands above the skinned mesh too, and is no part of the skeleton's space.
			const { position, rotation, rotationQuaternion, scaling } = own.node;
			this.position.copyFrom(position);
			this.scaling.copyFrom(scaling);
			this.rotationQuaternion.copyFrom(
				rotationQuaternion ?? Quaternion.FromEulerAngles(rotation.x, rotation.y, rotation.z, scratchRotation),
			);
		} else if (own.areAnglesLent) {
			this._takeRotation();
		}
		if (this._noteValues()) {
			own.localVersion++;
			own.isLocalOld = true;
		}
	}

	/** Tells whether any value is another than when this was last asked. */
	private _noteValues(): boolean {
		const { position, rotationQuaternion, scaling } = this;
		return this[links].world.takeValues(position, rotationQuaternion, rotationQuaternion.w, scaling);
	}

	setLocalMatrix(matrix: Matrix): void {
		const own = this[inner];
		own.local.copyFrom(matrix);
		matrix.decompose(this.scaling, this.rotationQuaternion, this.position);
		this._noteValues();
		own.isLocalOld = false;
		own.localVersion++;
		// The next read computes the angles from the new rotation.
		own.seenRotation.copyFrom(this._rotation);
		own.rotationOf.x = Number.NaN;
	}

	/** The pose in which the skeleton stands when nothing moves it. */
	getRestMatrix(): Matrix {
		return this[inner].rest;
	}

	setRestMatrix(matrix: Matrix): void {
		this[inner].rest.copyFrom(matrix);
	}

	returnToRest(): void {
		this.applyLocalMatrix(this[inner].rest);
	}

	/** Sets the bone's transform in its parent, and that of the node to which it is linked. */
	applyLocalMatrix(matrix: Matrix): void {
		const { node } = this[inner];
		if (node) {
			matrix.decompose(node.scaling, scratchRotation, node.position);
			writeRotation(node, scratchRotation);
		}
		this.setLocalMatrix(matrix);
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

	/** The bone's transform in the skeleton's space. */
	getAbsoluteMatrix(): Matrix {
		return this.getWorldMatrix();
	}

	/** In the skeleton's space; in the world when the skinned mesh is given. */
	getAbsolutePosition(mesh: TransformNode | null = null): Vector3 {
		const position = this.getAbsoluteMatrix().getTranslation();
		return mesh ? Vector3.TransformPoint(position, mesh.getWorldMatrix()) : position;
	}

	override _refreshWorld(pass: number): void {
		const { world, parent } = this[links];
		if (world.pass === pass) {
			return;
		}
		world.pass = pass;
		parent?._refreshWorld(pass);
		const parentVersion = parent?.worldVersion ?? 0;
		const own = this[inner];
		this._takeValues();
		if (own.usedLocal === own.localVersion && world.parent === parent && world.parentVersion === parentVersion) {
			return;
		}
		own.usedLocal = own.localVersion;
		world.parent = parent;
		world.parentVersion = parentVersion;
		if (own.isLocalOld) {
			composeInto(this.scaling, this.rotationQuaternion, this.position, world.numbers, world.at);
		} else {
			world.matrix.copyFrom(own.local);
		}
		if (parent) {
			const above = parent[links].world;
			writeProduct(world.numbers, world.at, above.numbers, above.at, world.numbers, world.at);
		}
		world.version++;
	}

	// ── Linked node ──

	/** From now on the bone takes its transform from this node, so animating the node animates the bone. */
	linkTransformNode(node: TransformNode | null): void {
		this[inner].node = node;
	}

	getTransformNode(): TransformNode | null {
		return this[inner].node;
	}

	/** For the paths of animations. */
	get _joint(): TransformNode | null {
		return this[inner].node;
	}

	/** Links the node of this id; without one, that of the id that was missing before. */
	_linkNodeById(id = this[inner].missingNode): void {
		if (id) {
			const scene = this.getScene();
			// A mesh can be a joint too.
			const node = scene.getTransformNodeById(id) ?? scene.getMeshById(id);
			this.linkTransformNode(node);
			this[inner].missingNode = node ? undefined : id;
		}
	}

	get _linkedNodeId(): string | undefined {
		return this[inner].node?.id ?? this[inner].missingNode;
	}
}
