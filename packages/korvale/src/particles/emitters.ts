// The shapes from which particles are emitted, and their initial directions. Lengths are in the emitter's own space. The length
// of a direction is multiplied by the particle's power.

import { Vector3 } from "../maths/vector3.ts";
import { ParseFields, SerializeFields } from "../misc/fieldSerializer.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { GetClass, RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";

export interface ParticleEmitter {
	getClassName(): string;
	/** Sets the position and the direction of a new particle. */
	emit(position: Vector3, direction: Vector3): void;
	serialize(): PlainRecord;
}

const between = (low: number, high: number) => low + Math.random() * (high - low);

function betweenVectors(low: Vector3, high: Vector3, result: Vector3): void {
	result.set(between(low.x, high.x), between(low.y, high.y), between(low.z, high.z));
}

abstract class BaseEmitter implements ParticleEmitter {
	abstract getClassName(): string;
	abstract emit(position: Vector3, direction: Vector3): void;

	serialize(): PlainRecord {
		return SerializeFields(this, { type: this.getClassName() });
	}
}

/** Randomizes a direction by up to the given share of its length. */
function stray(direction: Vector3, share: number): void {
	if (share !== 0) {
		direction.x += between(-share, share);
		direction.y += between(-share, share);
		direction.z += between(-share, share);
		direction.normalize();
	}
}

export class BoxParticleEmitter extends BaseEmitter {
	static serializedFields = { direction1: "vector3", direction2: "vector3", minEmitBox: "vector3", maxEmitBox: "vector3" } as const;

	/** Directions are between these two, for each component separately. */
	direction1 = new Vector3(0, 1, 0);
	direction2 = new Vector3(0, 1, 0);
	minEmitBox = new Vector3(-0.5, -0.5, -0.5);
	maxEmitBox = new Vector3(0.5, 0.5, 0.5);

	getClassName(): string {
		return "BoxParticleEmitter";
	}

	emit(position: Vector3, direction: Vector3): void {
		betweenVectors(this.minEmitBox, this.maxEmitBox, position);
		betweenVectors(this.direction1, this.direction2, direction);
	}
}

export class PointParticleEmitter extends BaseEmitter {
	static serializedFields = { direction1: "vector3", direction2: "vector3" } as const;

	direction1 = new Vector3(0, 1, 0);
	direction2 = new Vector3(0, 1, 0);

	getClassName(): string {
		return "PointParticleEmitter";
	}

	emit(position: Vector3, direction: Vector3): void {
		position.set(0, 0, 0);
		betweenVectors(this.direction1, this.direction2, direction);
	}
}

/** Opens upwards from its tip. */
export class ConeParticleEmitter extends BaseEmitter {
	static serializedFields = {
		radius: "value",
		angle: "value",
		radiusRange: "value",
		heightRange: "value",
		emitFromSpawnPointOnly: "value",
	} as const;

	radius = 1;
	/** The angle between opposite sides, in radians. */
	angle = Math.PI;
	/** 0: only on the surface; 1: anywhere inside. */
	radiusRange = 1;
	/** 0: only at the open end; 1: anywhere along the cone. */
	heightRange = 1;
	/** Only from the tip, whatever the ranges are. */
	emitFromSpawnPointOnly = false;

	getClassName(): string {
		return "ConeParticleEmitter";
	}

	/** Where all particles come from one point, it still has a direction for them. */
	getRadius(): number {
		return Math.max(this.radius, 1e-3);
	}

	/** From the tip to the open end. A cone as flat as a disc still has a height to go up. */
	getHeight(): number {
		return this.getRadius() / Math.max(0.01, Math.tan(Math.min(Math.abs(this.angle), Math.PI) / 2));
	}

	emit(position: Vector3, direction: Vector3): void {
		const height = this.getHeight();
		const along = this.emitFromSpawnPointOnly ? 1e-4 : 1 - Math.sqrt(Math.random()) * this.heightRange;
		const out = this.getRadius() * along * (1 - Math.random() * this.radiusRange);
		const angle = Math.random() * Math.PI * 2;
		position.set(out * Math.sin(angle), along * height, out * Math.cos(angle));
		direction.copyFrom(position).normalize();
	}
}

export class CylinderParticleEmitter extends BaseEmitter {
	static serializedFields = { radius: "value", height: "value", radiusRange: "value", directionRandomizer: "value" } as const;

	radius = 1;
	height = 1;
	/** 0: only on the surface; 1: anywhere inside. */
	radiusRange = 1;
	/** How much directions deviate from straight outwards. */
	directionRandomizer = 0;

	getClassName(): string {
		return "CylinderParticleEmitter";
	}

	emit(position: Vector3, direction: Vector3): void {
		const angle = Math.random() * Math.PI * 2;
		const out = this.radius * (1 - Math.random() * this.radiusRange);
		direction.set(Math.sin(angle), 0, Math.cos(angle));
		position.set(direction.x * out, between(-0.5, 0.5) * this.height, direction.z * out);
		stray(direction, this.directionRandomizer);
	}
}

export class SphereParticleEmitter extends BaseEmitter {
	static serializedFields = { radius: "value", radiusRange: "value", directionRandomizer: "value" } as const;

	radius = 1;
	/** 0: only on the surface; 1: anywhere inside. */
	radiusRange = 1;
	/** How much directions deviate from straight outwards. */
	directionRandomizer = 0;

	getClassName(): string {
		return "SphereParticleEmitter";
	}

	emit(position: Vector3, direction: Vector3): void {
		const y = between(-1, 1);
		const angle = Math.random() * Math.PI * 2;
		const ring = Math.sqrt(1 - y * y);
		direction.set(Math.sin(angle) * ring, y, Math.cos(angle) * ring);
		position.copyFrom(direction).scaleInPlace(this.radius * (1 - Math.random() * this.radiusRange));
		stray(direction, this.directionRandomizer);
	}
}

/** The upper half of a sphere. */
export class HemisphericParticleEmitter extends SphereParticleEmitter {
	override getClassName(): string {
		return "HemisphericParticleEmitter";
	}

	override emit(position: Vector3, direction: Vector3): void {
		super.emit(position, direction);
		if (position.y < 0) {
			position.y = -position.y;
			direction.y = -direction.y;
		}
	}
}

const directed = { direction1: "vector3", direction2: "vector3" } as const;

export class ConeDirectedParticleEmitter extends ConeParticleEmitter {
	static override serializedFields = directed as never;

	direction1 = new Vector3(0, 1, 0);
	direction2 = new Vector3(0, 1, 0);

	override getClassName(): string {
		return "ConeDirectedParticleEmitter";
	}

	override emit(position: Vector3, direction: Vector3): void {
		super.emit(position, direction);
		betweenVectors(this.direction1, this.direction2, direction);
	}
}

export class CylinderDirectedParticleEmitter extends CylinderParticleEmitter {
	static override serializedFields = directed as never;

	direction1 = new Vector3(0, 1, 0);
	direction2 = new Vector3(0, 1, 0);

	override getClassName(): string {
		return "CylinderDirectedParticleEmitter";
	}

	override emit(position: Vector3, direction: Vector3): void {
		super.emit(position, direction);
		betweenVectors(this.direction1, this.direction2, direction);
	}
}

export class SphereDirectedParticleEmitter extends SphereParticleEmitter {
	static override serializedFields = directed as never;

	direction1 = new Vector3(0, 1, 0);
	direction2 = new Vector3(0, 1, 0);

	override getClassName(): string {
		return "SphereDirectedParticleEmitter";
	}

	override emit(position: Vector3, direction: Vector3): void {
		super.emit(position, direction);
		betweenVectors(this.direction1, this.direction2, direction);
	}
}

export const emitterTypes: Record<string, new () => ParticleEmitter> = {
	BoxParticleEmitter,
	ConeParticleEmitter,
	ConeDirectedParticleEmitter,
	CylinderParticleEmitter,
	CylinderDirectedParticleEmitter,
	SphereParticleEmitter,
	SphereDirectedParticleEmitter,
	HemisphericParticleEmitter,
	PointParticleEmitter,
};
for (const [name, type] of Object.entries(emitterTypes)) {
	RegisterClass(`KORVALE.${name}`, type);
}

/** A box, for records of unknown classes. */
export function parseEmitter(record: PlainRecord | undefined, scene: Scene): ParticleEmitter {
	const type = GetClass(`KORVALE.${record?.type}`) as (new () => ParticleEmitter) | undefined;
	return ParseFields(typeof type === "function" ? new type() : new BoxParticleEmitter(), record ?? {}, scene);
}
