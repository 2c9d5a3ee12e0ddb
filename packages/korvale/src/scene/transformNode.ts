import { Matrix } from "../maths/matrix.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import { ParseFields, SerializeFields } from "../misc/fieldSerializer.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { BuildNodeOfType, RegisterClass, RegisterNodeType } from "../misc/registries.ts";
import type { PhysicsAggregate, PhysicsBody } from "../physics/index.ts";
import { placeClone } from "./clones.ts";
import { links, Node } from "./node.ts";
import { readNodeRecord } from "./nodeRecord.ts";
import type { ListName } from "./objectLists.ts";
import type { Scene } from "./scene.ts";
import { writeRotation } from "./writeRotation.ts";

const scratchRotation = new Quaternion();
const local = new Matrix();

/** A matrix that is applied before the node's own scaling, rotation and position. */
interface PreTransform {
	matrix: Matrix;
	/** The matrix is reverted after scaling and rotation, so it only defines their pivot. */
	isPivot: boolean;
}

/** Replaces the rotation of a world matrix by that of the camera, around the axes of a billboard mode, and by its own. */
export function turnToCamera(world: Matrix, mode: number, { x, y, z }: Vector3, own = Quaternion.Identity()): void {
	const [scaling, position] = [new Vector3(), new Vector3()];
	world.decompose(scaling, undefined, position);
	const facing = Quaternion.FromEulerAngles(mode & 1 ? x : 0, mode & 2 ? y : 0, mode & 4 ? z : 0);
	Matrix.Compose(scaling, facing.multiply(own), position, world);
}

const preTransform = Symbol("pre-transform");
const physics = Symbol("physics");

export class TransformNode extends Node {
	position = new Vector3(0, 0, 0);
	/** Euler angles in radians: about y, then x, then z. Ignored while `rotationQuaternion` is set. */
	rotation = new Vector3(0, 0, 0);
	scaling = new Vector3(1, 1, 1);
	rotationQuaternion: Quaternion | null = null;
	/** Billboard mode: 0 for none, or the sum of the axes that face the camera: 1 (x), 2 (y), 4 (z). 7 is all. */
	billboardMode = 0;
	/** Always centred on the camera, as a skybox is. */
	infiniteDistance = false;

	[preTransform]: PreTransform | null = null;
	/** Not enumerable, like all references to other objects. */
	[physics]: { body: PhysicsBody | null; aggregate: PhysicsAggregate | null } | null = null;

	override get _listName(): ListName {
		return "transformNodes";
	}

	override getClassName(): string {
		return "TransformNode";
	}

	/** Null detaches the body, which can be attached again later. */
	get physicsBody(): PhysicsBody | null {
		return this[physics]?.body ?? null;
	}

	set physicsBody(body: PhysicsBody | null) {
		this[physics] = { body: body ?? null, aggregate: this.physicsAggregate };
	}

	/** Set by the code that has created it. Disposed with the node. */
	get physicsAggregate(): PhysicsAggregate | null {
		return this[physics]?.aggregate ?? null;
	}

	set physicsAggregate(aggregate: PhysicsAggregate | null) {
		this[physics] = { body: this.physicsBody, aggregate: aggregate ?? null };
	}

	// ── World matrix ──

	override _refreshWorld(pass: number): void {
		const own = this[links];
		const world = own.world;
		if (world.pass === pass || world.isFrozen) {
			return;
		}
		world.pass = pass;
		const parent = own.parent;
		let parentVersion = 0;
		if (parent !== null) {
			parent._refreshWorld(pass);
			parentVersion = parent[links].world.version;
		}
		if (this.billboardMode !== 0 || this.infiniteDistance || this[preTransform] !== null) {
			// Billboards follow the camera, and a pivot matrix can be changed in place.
			this._composeWorld(local, parent?.[links].world.matrix ?? null);
			this._storeWorld(local);
			world.numbers[world.seenAt] = Number.NaN;
			return;
		}
		const { position, rotationQuaternion, scaling } = this;
		const turned = rotationQuaternion ?? this.rotation;
		const w = rotationQuaternion === null || rotationQuaternion === undefined ? 2 : rotationQuaternion.w;
		if (world.isMadeOf(parent, parentVersion, position, turned, w, scaling)) {
			return;
		}
		this._composeLocal(world.matrix);
		if (parent !== null) {
			world.matrix.multiplyToRef(parent[links].world.matrix, world.matrix);
		}
		world.version++;
	}

	protected override _composeLocal(result: Matrix): void {
		const rotation =
			this.rotationQuaternion ?? Quaternion.FromEulerAngles(this.rotation.x, this.rotation.y, this.rotation.z, scratchRotation);
		const before = this[preTransform];
		if (!before) {
			Matrix.Compose(this.scaling, rotation, this.position, result);
			return;
		}
		Matrix.Compose(this.scaling, rotation, origin, result);
		before.matrix.multiplyToRef(result, result);
		if (before.isPivot) {
			result.multiplyToRef(before.matrix.inverse(), result);
		}
		result.m[12] = result.m[12]! + this.position.x;
		result.m[13] = result.m[13]! + this.position.y;
		result.m[14] = result.m[14]! + this.position.z;
	}

	protected override _composeWorld(result: Matrix, parentWorld: Matrix | null): void {
		// The camera comes first, because its own ancestors may use the same temporary matrix.
		const viewer = this.billboardMode || this.infiniteDistance ? this.getScene().activeCamera : null;
		// One that hangs below this node moves with it, and can't lead it.
		const camera = viewer?.isDescendantOf(this) ? null : viewer;
		const eye = camera?.globalPosition;
		const angles = this.billboardMode ? camera?.absoluteRotation.toEulerAngles() : null;
		super._composeWorld(result, parentWorld);
		if (angles) {
			turnToCamera(result, this.billboardMode, angles, this.rotationQuaternion ?? this.rotation.toQuaternion());
		}
		if (eye && this.infiniteDistance) {
			result.setTranslation(eye);
		}
	}

	/** Keeps the current world matrix even if values or parents change, for objects that never move. */
	freezeWorldMatrix(): void {
		this.computeWorldMatrix(true);
		this[links].world.isFrozen = true;
	}

	unfreezeWorldMatrix(): void {
		this[links].world.isFrozen = false;
	}

	get isWorldMatrixFrozen(): boolean {
		return this[links].world.isFrozen;
	}

	/** A pivot, or a transform of the content inside of the node. */
	get hasPreTransform(): boolean {
		return this[preTransform] !== null;
	}

	getPivotMatrix(): Matrix {
		return this[preTransform]?.matrix ?? new Matrix();
	}

	/** Sets the pivot for scaling and rotation: the point to which this matrix moves the origin. */
	setPivotMatrix(matrix: Matrix): void {
		this[preTransform] = { matrix: matrix.clone(), isPivot: true };
	}

	/** Sets a transform for the content inside of the node. */
	setPreTransformMatrix(matrix: Matrix): void {
		this[preTransform] = { matrix: matrix.clone(), isPivot: false };
	}

	// ── World space ──

	getAbsolutePosition(): Vector3 {
		return this.getWorldMatrix().getTranslation();
	}

	setAbsolutePosition(position: Vector3): void {
		const parentWorld = this.parent?.getWorldMatrix();
		this._setOrigin(parentWorld ? Vector3.TransformPoint(position, parentWorld.inverse()) : position);
	}

	/** Sets `position` so that the node's origin is at a given point in the parent's space, whatever its pivot is. */
	private _setOrigin({ x, y, z }: Vector3): void {
		this.position.set(0, 0, 0);
		this._composeLocal(local);
		this.position.set(x - local.m[12]!, y - local.m[13]!, z - local.m[14]!);
	}

	getAbsoluteRotation(): Quaternion {
		return Quaternion.FromRotationMatrix(this.getWorldMatrix());
	}

	get forward(): Vector3 {
		return Vector3.TransformDirection(Vector3.Forward(), this.getWorldMatrix()).normalize();
	}

	get right(): Vector3 {
		return Vector3.TransformDirection(Vector3.Right(), this.getWorldMatrix()).normalize();
	}

	get up(): Vector3 {
		return Vector3.TransformDirection(Vector3.Up(), this.getWorldMatrix()).normalize();
	}

	/**
	 * Changes the parent and keeps the world transform. If the new parent is scaled to 0, that is impossible, and the local
	 * values stay.
	 */
	setParent(parent: Node | null): void {
		// Doesn't use the world matrix, because a billboard would keep its rotation towards the camera.
		const world = new Matrix();
		super._composeWorld(world, this.parent?.getWorldMatrix() ?? null);
		this.parent = parent;
		const parentWorld = parent?.getWorldMatrix() ?? new Matrix();
		if (parentWorld.determinant() === 0) {
			return;
		}
		const wanted = world.multiply(parentWorld.inverse());
		const before = this[preTransform];
		const own = before ? before.matrix.inverse().multiply(before.isPivot ? wanted.multiply(before.matrix) : wanted) : wanted;
		const rotation = new Quaternion();
		own.decompose(this.scaling, rotation);
		writeRotation(this, rotation);
		this._setOrigin(wanted.getTranslation());
	}

	/** Rotates the node so that its forward axis points to a point in world space. */
	lookAt(target: Vector3): void {
		// In the space of the parent, which may be mirrored.
		const toParent = (this.parent?.getWorldMatrix() ?? new Matrix()).inverse();
		const [eye, point] = [this.getAbsolutePosition(), target].map((place) => Vector3.TransformPoint(place, toParent)) as [Vector3, Vector3];
		const up = Vector3.TransformDirection(Vector3.Up(), toParent);
		writeRotation(this, Quaternion.FromRotationMatrix(Matrix.LookAt(eye, point, up).inverse()));
	}

	override dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		if (!this.isDisposed()) {
			this.physicsAggregate?.dispose();
			this.physicsBody?.dispose();
		}
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}

	// ── Copies and files ──

	clone(name: string, parent: Node | null = null, doNotCloneChildren = false, clonePhysics = true): TransformNode | null {
		const clone = (BuildNodeOfType(this.getClassName(), name, this.getScene()) ??
			new TransformNode(name, this.getScene())) as TransformNode;
		copyTransformNode(this, clone, clonePhysics);
		placeClone(this, clone, parent, doNotCloneChildren, clonePhysics);
		return clone;
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.position = this.position.asArray();
		record.rotation = this.rotation.asArray();
		if (this.rotationQuaternion) {
			record.rotationQuaternion = this.rotationQuaternion.asArray();
		}
		record.scaling = this.scaling.asArray();
		const before = this[preTransform];
		if (before) {
			record[before.isPivot ? "pivotMatrix" : "localMatrix"] = before.matrix.asArray();
		}
		if (this.billboardMode) {
			record.billboardMode = this.billboardMode;
		}
		if (this.infiniteDistance) {
			record.infiniteDistance = true;
		}
		return SerializeFields(this, record);
	}

	/** Overridden by subclasses to read what their `serialize` has added. */
	_readRecord(_record: PlainRecord): void {}

	static Parse(record: PlainRecord, scene: Scene, rootUrl?: string): TransformNode {
		const built = BuildNodeOfType(record.type ?? "TransformNode", record.name ?? "", scene);
		const node = (built ?? new TransformNode(record.name ?? "", scene)) as TransformNode; // registered as a transform node
		readTransformRecord(node, record);
		ParseFields(node, record, scene, rootUrl);
		node._readRecord(record);
		return node;
	}
}

const origin = Vector3.Zero();

/** Applies the values of a record to any node with a transform. Missing values stay the same. */
export function readTransformRecord(node: TransformNode, record: PlainRecord): void {
	readNodeRecord(node, record);
	if (record.position) {
		node.position = Vector3.FromArray(record.position);
	}
	if (record.rotation) {
		node.rotation = Vector3.FromArray(record.rotation);
	}
	if (record.rotationQuaternion) {
		node.rotationQuaternion = Quaternion.FromArray(record.rotationQuaternion);
	}
	if (record.scaling) {
		node.scaling = Vector3.FromArray(record.scaling);
	}
	if (record.localMatrix) {
		node.setPreTransformMatrix(Matrix.FromArray(record.localMatrix));
	} else if (record.pivotMatrix) {
		node.setPivotMatrix(Matrix.FromArray(record.pivotMatrix));
	}
	node.billboardMode = record.billboardMode ?? node.billboardMode;
	node.infiniteDistance = record.infiniteDistance ?? node.infiniteDistance;
}

/** Copies the values that all nodes with a transform have, except for ids and the parent. */
export function copyTransformNode(source: TransformNode, clone: TransformNode, clonePhysics = true): void {
	// Only the transform node's own record, because those of meshes contain their geometry.
	const { id: _id, uniqueId: _uniqueId, name: _name, parentId: _parentId, ...record } = TransformNode.prototype.serialize.call(source);
	readTransformRecord(clone, record);
	if (clonePhysics) {
		(source.physicsAggregate ?? source.physicsBody)?.clone(clone);
	}
}

RegisterNodeType("TransformNode", (name, scene) => new TransformNode(name, scene));

RegisterClass("KORVALE.TransformNode", TransformNode);
