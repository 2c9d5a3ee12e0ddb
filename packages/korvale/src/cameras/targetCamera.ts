import { Quaternion } from "../maths/quaternion.ts";
import { Vector2 } from "../maths/vector2.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterNodeType } from "../misc/registries.ts";
import type { Node } from "../scene/node.ts";
import type { WorldMatrix } from "../scene/worldMatrix.ts";
import { Camera } from "./camera.ts";

/** How close to straight up or down the user can turn a camera, in radians. */
const poleDistance = 0.01;

const aim = Symbol("aim");

/** Of the target of a camera that was never aimed. */
const unaimedDistance = 1;

const unscaled = Vector3.One();

/** A camera that can be aimed. */
export class TargetCamera extends Camera {
	/** Euler angles. Ignored while `rotationQuaternion` is set. */
	rotation = new Vector3(0, 0, 0);
	rotationQuaternion: Quaternion | null = null;
	/** How fast inputs move the camera. */
	speed = 200;
	/** Allows inputs to rotate the camera past straight up or down. */
	noRotationConstraint = false;
	/** Movement and rotation (x: pitch, y: yaw) from inputs that are still to be applied. */
	cameraDirection = new Vector3(0, 0, 0);
	cameraRotation = new Vector2(0, 0);

	private _target = new Vector3(0, 0, 1);
	/** The last value of `_target`, and its distance from the camera. */
	[aim] = { shown: new Vector3(0, 0, 1), distance: unaimedDistance };

	override getClassName(): string {
		return "TargetCamera";
	}

	/**
	 * A point in world space straight ahead, at the distance of the last target. It moves and rotates with the camera, but stays
	 * where it is when the user flies towards it or back. Setting it, or one of its components, rotates the camera.
	 */
	get target(): Vector3 {
		this._followTarget();
		const ahead = this.globalPosition.addInPlace(this.getDirection(Vector3.Forward()).scaleInPlace(this[aim].distance));
		this[aim].shown.copyFrom(this._target.copyFrom(ahead));
		return this._target;
	}

	set target(target: Vector3) {
		this.setTarget(target);
	}

	getTarget(): Vector3 {
		return this.target;
	}

	/** Aims the camera at a point in world space, without tilting it. If the point is straight above or below, the yaw stays the same. */
	setTarget(target: Vector3): void {
		const parentWorld = this.parent?.getWorldMatrix();
		const eye = parentWorld ? Vector3.TransformPoint(this.position, parentWorld) : this.position;
		const offset = target.subtract(eye);
		const distance = offset.length();
		this[aim].shown.copyFrom(this._target.copyFrom(target));
		if (distance === 0) {
			return;
		}
		this[aim].distance = distance;
		if (parentWorld) {
			Vector3.TransformDirection(offset, parentWorld.inverse(), offset);
		}
		const flat = Math.hypot(offset.x, offset.z);
		const angles = this.rotationQuaternion?.toEulerAngles() ?? this.rotation;
		const yaw = flat > Math.abs(offset.y) * 1e-9 ? Math.atan2(offset.x, offset.z) : angles.y;
		angles.set(Math.atan2(-offset.y, flat), yaw, 0);
		this.rotationQuaternion?.copyFrom(angles.toQuaternion());
	}

	lookAt(target: Vector3): void {
		this.setTarget(target);
	}

	/** A single component of `target` may have been set. */
	private _followTarget(): void {
		if (!this._target.equals(this[aim].shown)) {
			this.setTarget(this._target.clone());
		}
	}

	protected override _standsAsBefore(world: WorldMatrix, parent: Node | null, parentVersion: number): boolean {
		this._followTarget();
		const { position, rotationQuaternion: quaternion } = this;
		return world.isMadeOf(parent, parentVersion, position, quaternion ?? this.rotation, quaternion ? quaternion.w : 2, unscaled);
	}

	protected override getLocalRotation(): Quaternion {
		return this.rotationQuaternion ?? this.rotation.toQuaternion();
	}

	/** Converts one of the camera's own directions to the space of its parent, to be added to `position`. */
	toParentSpace(direction: Vector3): Vector3 {
		return Vector3.TransformDirection(direction, this.getLocalRotation().toRotationMatrix());
	}

	override checkInputs(): void {
		super.checkInputs();
		const { cameraDirection, cameraRotation } = this;
		if (cameraDirection.lengthSquared() === 0 && cameraRotation.lengthSquared() === 0) {
			return;
		}
		// Distributed over the next frames, independent of the frame rate.
		const left = Math.min(0.99, Math.max(0, this.inertia)) ** this.getScene().getAnimationRatio();
		this.applyInputs(cameraDirection.scale(1 - left), cameraRotation.scale(1 - left));
		cameraDirection.scaleInPlace(left);
		cameraRotation.scaleInPlace(left);
		if (cameraDirection.length() < 1e-4 * Math.max(1, this.speed)) {
			cameraDirection.set(0, 0, 0);
		}
		if (cameraRotation.length() < 1e-4) {
			cameraRotation.set(0, 0);
		}
	}

	protected applyInputs(offset: Vector3, rotation: Vector2): void {
		const target = this[aim].distance > unaimedDistance ? this.target.clone() : null;
		// Flown in the units of the world: an imported parent makes its own a hundred times as large.
		const parentScale = this.parent?.getWorldMatrix().meanScale() || 1;
		this.position.addInPlace(offset.scaleInPlace(1 / parentScale));
		if (target) {
			const ahead = Vector3.Dot(target.subtractInPlace(this.globalPosition), this.getDirection(Vector3.Forward()));
			// Who has flown past it looks at something else.
			this[aim].distance = Math.max(ahead, unaimedDistance);
		}
		if (rotation.x === 0 && rotation.y === 0) {
			return;
		}
		const angles = this.rotationQuaternion?.toEulerAngles() ?? this.rotation;
		angles.x += rotation.x;
		angles.y += rotation.y;
		if (!this.noRotationConstraint) {
			const limit = Math.PI / 2 - poleDistance;
			// A camera that was aimed beyond the limit can be turned back, but doesn't jump there.
			angles.x =
				rotation.x > 0
					? Math.min(angles.x, Math.max(limit, angles.x - rotation.x))
					: Math.max(angles.x, Math.min(-limit, angles.x - rotation.x));
		}
		this.rotationQuaternion?.copyFrom(angles.toQuaternion());
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.rotation = this.rotation.asArray();
		if (this.rotationQuaternion) {
			record.rotationQuaternion = this.rotationQuaternion.asArray();
		}
		record.speed = this.speed;
		record.noRotationConstraint = this.noRotationConstraint;
		return record;
	}

	protected override readRecord(record: PlainRecord): void {
		super.readRecord(record);
		if (record.rotation) {
			this.rotation = Vector3.FromArray(record.rotation);
		}
		if (record.rotationQuaternion) {
			this.rotationQuaternion = Quaternion.FromArray(record.rotationQuaternion);
		}
		this.speed = record.speed ?? this.speed;
		this.noRotationConstraint = record.noRotationConstraint ?? this.noRotationConstraint;
	}
}

RegisterNodeType("TargetCamera", (name, scene) => new TargetCamera(name, Vector3.Zero(), scene, false));
RegisterNodeType("Camera", (name, scene) => new Camera(name, Vector3.Zero(), scene, false));
