import type { Vector2 } from "../maths/vector2.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterNodeType } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import type { Node } from "../scene/node.ts";
import type { WorldMatrix } from "../scene/worldMatrix.ts";
import { Camera } from "./camera.ts";
import { OrbitPointersInput, OrbitWheelInput } from "./inputs/orbitInput.ts";
import { TargetCamera } from "./targetCamera.ts";

const orbit = Symbol("orbit");

const bounds = ["orthoLeft", "orthoRight", "orthoTop", "orthoBottom"] as const;

const savedValues = [
	"alpha",
	"beta",
	"radius",
	"lowerRadiusLimit",
	"upperRadiusLimit",
	"lowerBetaLimit",
	"upperBetaLimit",
	"angularSensibilityX",
	"angularSensibilityY",
	"panningSensibility",
	"wheelDeltaPercentage",
] as const;

/**
 * Orbits around a target: `alpha` is the horizontal angle, `beta` the angle from straight above, `radius` the distance. Changing
 * the angles or the radius moves the camera; changing the position or the target updates angles and radius. Single components can
 * be written, too: the camera detects them before it is used.
 */
export class ArcRotateCamera extends TargetCamera {
	alpha: number;
	beta: number;
	radius: number;
	lowerRadiusLimit: number | null = null;
	upperRadiusLimit: number | null = null;
	/** Dragging stops just before the poles, but `beta` can be set to any angle. */
	lowerBetaLimit: number | null = 0.01;
	upperBetaLimit: number | null = Math.PI - 0.01;
	/** Pixels of dragging for four radians. */
	angularSensibilityX = 1000;
	angularSensibilityY = 1000;
	/** With 100, the view follows the pointer. Higher values are slower. */
	panningSensibility = 100;
	/** By which part of the radius one notch of the wheel zooms. */
	wheelDeltaPercentage = 0.1;

	[orbit]: { target: Vector3; seenTarget: Vector3; seenPosition: Vector3; alpha: number; beta: number; radius: number };

	constructor(name: string, alpha: number, beta: number, radius: number, target: Vector3, scene: Scene, setActiveIfNone = true) {
		super(name, Vector3.Zero(), scene, setActiveIfNone);
		this.alpha = alpha;
		this.beta = beta;
		this.radius = radius;
		const none = Number.NaN;
		this[orbit] = {
			target: target.clone(),
			seenTarget: target.clone(),
			seenPosition: Vector3.Zero(),
			alpha: none,
			beta: none,
			radius: none,
		};
		this._agree();
		this.inputs.add(new OrbitPointersInput());
		this.inputs.add(new OrbitWheelInput());
	}

	override getClassName(): string {
		return "ArcRotateCamera";
	}

	/** The point around which it orbits, in the space of its parent. */
	override get target(): Vector3 {
		return this[orbit].target;
	}

	override set target(target: Vector3) {
		this.setTarget(target);
	}

	override setTarget(target: Vector3): void {
		this._agree();
		this[orbit].target.copyFrom(target);
		this._agree();
	}

	setPosition(position: Vector3): void {
		this._agree();
		this.position.copyFrom(position);
		this._agree();
	}

	/** Changes the distance. An orthographic view looks the same from everywhere, so its bounds change by the same share. */
	zoom(factor: number): void {
		const before = this.radius;
		this.radius *= factor;
		this.radius = this._limitRadius();
		for (const bound of this.mode === Camera.ORTHOGRAPHIC_CAMERA && before > 0 ? bounds : []) {
			this[bound] = this[bound] && this[bound] * (this.radius / before); // null stays
		}
	}

	/** Moves camera and target so that the view follows the pointer by this many page pixels. */
	pan(dx: number, dy: number): void {
		const engine = this.getEngine();
		const pageHeight = engine.getRenderHeight() * engine.hardwareScalingLevel;
		const { mode, orthoTop, orthoBottom } = this;
		const isFlat = mode === Camera.ORTHOGRAPHIC_CAMERA && orthoTop !== null && orthoBottom !== null;
		const height = isFlat ? Math.abs(orthoTop - orthoBottom) : 2 * Math.tan(this.fov / 2) * this.radius;
		const perPixel = (height / pageHeight) * (100 / Math.max(1, this.panningSensibility));
		const offset = this.toParentSpace(new Vector3(-dx * perPixel, dy * perPixel, 0));
		this._agree();
		this[orbit].target.addInPlace(offset);
		this.position.addInPlace(offset);
		this._agree();
	}

	/** Updates position, rotation, angles, radius and target to match each other. */
	private _agree(): void {
		const own = this[orbit];
		if (!own) {
			return; // called by the constructor of the base class
		}
		const isTurned = this.alpha !== own.alpha || this.beta !== own.beta || this._limitRadius() !== own.radius;
		const isMoved = !this.position.equals(own.seenPosition) || !own.target.equals(own.seenTarget);
		if (!isTurned && !isMoved) {
			return;
		}
		if (!isTurned) {
			this._readAngles();
		}
		this.radius = this._limitRadius();
		const { alpha, beta, radius } = this;
		const flat = radius * Math.sin(beta);
		const { x, y, z } = own.target;
		this.position.set(x + flat * Math.cos(alpha), y + radius * Math.cos(beta), z + flat * Math.sin(alpha));
		// Computed from the angles, because straight above the target, the direction to it doesn't define the rotation.
		this.rotation.set(Math.PI / 2 - beta, -Math.PI / 2 - alpha, 0);
		own.seenPosition.copyFrom(this.position);
		own.seenTarget.copyFrom(own.target);
		Object.assign(own, { alpha, beta, radius });
	}

	private _limitRadius(): number {
		return Math.min(this.upperRadiusLimit ?? Number.POSITIVE_INFINITY, Math.max(this.lowerRadiusLimit ?? 0, this.radius));
	}

	private _readAngles(): void {
		const offset = this.position.subtract(this[orbit].target);
		this.radius = offset.length();
		if (this.radius === 0) {
			return;
		}
		this.beta = Math.acos(offset.y / this.radius);
		if (Math.hypot(offset.x, offset.z) > this.radius * 1e-9) {
			this.alpha = Math.atan2(offset.z, offset.x);
		}
	}

	protected override _standsAsBefore(world: WorldMatrix, parent: Node | null, parentVersion: number): boolean {
		this._agree();
		return super._standsAsBefore(world, parent, parentVersion);
	}

	protected override applyInputs(offset: Vector3, rotation: Vector2): void {
		this._agree();
		this[orbit].target.addInPlace(offset);
		this.position.addInPlace(offset);
		this._agree();
		this.alpha += rotation.y;
		const lowest = this.lowerBetaLimit ?? Number.NEGATIVE_INFINITY;
		const highest = this.upperBetaLimit ?? Number.POSITIVE_INFINITY;
		if (rotation.x !== 0) {
			this.beta = Math.min(highest, Math.max(lowest, this.beta + rotation.x));
		}
		this._agree();
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		this._agree();
		super.serialize(record);
		record.target = this.target.asArray();
		for (const name of savedValues) {
			record[name] = this[name];
		}
		return record;
	}

	protected override readRecord(record: PlainRecord): void {
		super.readRecord(record);
		if (record.target) {
			this[orbit].target.copyFrom(Vector3.FromArray(record.target));
		}
		for (const name of savedValues) {
			if (record[name] !== undefined) {
				this[name] = record[name] as never; // each value is written back to the field it came from
			}
		}
		this[orbit].alpha = Number.NaN; // the saved angles take precedence over the position
		this._agree();
	}
}

RegisterNodeType("ArcRotateCamera", (name, scene) => new ArcRotateCamera(name, 0, Math.PI / 2, 1, Vector3.Zero(), scene, false));
