import { Group, type Object3D } from "three/webgpu";
import { Vector3 } from "../../maths/vector3.ts";
import { Constants } from "../../misc/constants.ts";
import { locate, sortGradients } from "../../particles/gradients.ts";
import { BaseParticleSystem, type ColorGradient, GPUParticleSystem, ParticleSystem } from "../../particles/index.ts";
import type { Scene } from "../../scene/index.ts";
import type { DrawnKind, Stage } from "../frame/picture.ts";
import { CardParticles } from "./cardParticles.ts";
import { getCell, getSheet } from "./particleSheet.ts";
import { QuadCloud } from "./quadCloud.ts";
import type { Facing, QuadLook } from "./quadShader.ts";

/** Blend modes, each as one or two passes over the same squares. */
const passes: Record<number, { alphaMode: number; fadesToWhite?: boolean }[]> = {
	[BaseParticleSystem.BLENDMODE_ONEONE]: [{ alphaMode: Constants.ALPHA_ONEONE }],
	[BaseParticleSystem.BLENDMODE_STANDARD]: [{ alphaMode: Constants.ALPHA_COMBINE }],
	[BaseParticleSystem.BLENDMODE_ADD]: [{ alphaMode: Constants.ALPHA_ADD }],
	[BaseParticleSystem.BLENDMODE_MULTIPLY]: [{ alphaMode: Constants.ALPHA_MULTIPLY, fadesToWhite: true }],
	[BaseParticleSystem.BLENDMODE_MULTIPLYADD]: [
		{ alphaMode: Constants.ALPHA_MULTIPLY, fadesToWhite: true },
		{ alphaMode: Constants.ALPHA_ADD },
	],
};

const facings: Record<number, Facing> = {
	[ParticleSystem.BILLBOARDMODE_ALL]: "camera",
	[ParticleSystem.BILLBOARDMODE_Y]: "upright",
	[ParticleSystem.BILLBOARDMODE_STRETCHED]: "along",
	[ParticleSystem.BILLBOARDMODE_STRETCHED_LOCAL]: "along",
};

/** Stretched particles are as much longer as they get on in this time, in seconds. */
const stretching = 0.05;

const point = new Vector3();
const way = new Vector3();

/** What the graphics card has of one system. */
export interface SystemCopy {
	readonly drawn: Object3D;
	/** `hasPicture` false: its texture is on the way. A system then shows nothing rather than white squares. */
	show(hasPicture: boolean, looks: readonly QuadLook[]): void;
	dispose(): void;
}

/** All particles of a scene. */
export class ParticleCopies implements DrawnKind {
	readonly drawn = new Group();
	private readonly copies = new Map<BaseParticleSystem, SystemCopy>();
	private readonly scene: Scene;
	private readonly studio: Stage["studio"];
	private readonly look: Stage["look"];

	constructor({ scene, studio, look }: Stage) {
		this.scene = scene;
		this.studio = studio;
		this.look = look;
	}

	update(): void {
		const systems = this.scene.particlesEnabled ? this.scene.particleSystems : [];
		if (this.copies.size > 0) {
			const present = new Set(systems);
			for (const system of this.copies.keys()) {
				if (!present.has(system)) {
					this.forget(system);
				}
			}
		}
		for (const system of systems) {
			this.updateSystem(system);
		}
	}

	private forget(system: BaseParticleSystem): void {
		const copy = this.copies.get(system)!; // one of the keys
		this.drawn.remove(copy.drawn);
		copy.dispose();
		this.copies.delete(system);
	}

	private makeCopy(system: BaseParticleSystem): SystemCopy {
		const copy =
			system instanceof GPUParticleSystem ? new CardParticles(system, this.studio) : new CountedParticles(system as ParticleSystem);
		this.copies.set(system, copy);
		this.drawn.add(copy.drawn);
		return copy;
	}

	private updateSystem(system: BaseParticleSystem): void {
		const { particleTexture } = system;
		const picture = particleTexture && this.studio.textures.get(particleTexture, false);
		const looks = (passes[system.blendMode] ?? passes[BaseParticleSystem.BLENDMODE_STANDARD]!).map(
			(pass): QuadLook => ({
				picture: picture ?? null,
				writesDepth: false,
				hasFog: this.look.hasFog,
				facing: system instanceof ParticleSystem ? getFacing(system) : "camera",
				hasEvenDepth: system.useLogarithmicDepth || this.look.hasEvenDepth,
				...pass,
			}),
		);
		(this.copies.get(system) ?? this.makeCopy(system)).show(!particleTexture || Boolean(picture), looks);
	}

	dispose(): void {
		for (const system of [...this.copies.keys()]) {
			this.forget(system);
		}
	}
}

const getFacing = ({ isBillboardBased, billboardMode }: ParticleSystem): Facing =>
	isBillboardBased ? (facings[billboardMode] ?? "camera") : "across";

/** Particles that the processor moves. */
class CountedParticles implements SystemCopy {
	private readonly cloud = new QuadCloud();
	readonly drawn = this.cloud.drawn;
	private readonly system: ParticleSystem;

	constructor(system: ParticleSystem) {
		this.system = system;
	}

	show(hasPicture: boolean, looks: readonly QuadLook[]): void {
		const count = hasPicture ? this.system.getActiveCount() : 0;
		this.cloud.reserve(count);
		writeParticles(this.system, count, this.cloud);
		this.cloud.show(count, ...looks);
	}

	dispose(): void {
		this.cloud.dispose();
	}
}

function writeParticles(system: ParticleSystem, count: number, cloud: QuadCloud): void {
	const n = system._numbers;
	const { next } = cloud;
	const { worldOffset, color1, color2, colorDead } = system;
	const world = system.isLocal ? system._getEmitterMatrix() : null;
	const needsWay = !system.isBillboardBased || facings[system.billboardMode] === "along";
	const isStretched = system.isBillboardBased && needsWay;
	const colors = sortGradients(system.getColorGradients());
	const sheet = getSheet(system);
	next[10] = sheet.width;
	next[11] = sheet.height;
	for (let index = 0; index < count; index++) {
		point.set(n.x[index]!, n.y[index]!, n.z[index]!);
		if (world) {
			Vector3.TransformPoint(point, world, point);
		}
		next[0] = point.x + worldOffset.x;
		next[1] = point.y + worldOffset.y;
		next[2] = point.z + worldOffset.z;
		next[3] = n.angle[index]!;
		next[4] = n.size[index]! * n.scaleX[index]!;
		next[5] = n.size[index]! * n.scaleY[index]!;
		if (needsWay) {
			way.set(n.speedX[index]!, n.speedY[index]!, n.speedZ[index]!);
			if (world) {
				Vector3.TransformDirection(way, world, way);
			}
			const speed = way.length();
			next[5] += isStretched ? speed * stretching : 0;
			next[6] = Math.atan2(way.z, way.x);
			next[7] = speed > 0 ? Math.asin(way.y / speed) : 0;
		}
		const moment = n.age[index]! / n.life[index]!;
		const cell = getCell(sheet, moment, n.cell[index]!);
		next[8] = (cell % sheet.columns) * sheet.width;
		next[9] = sheet.top + Math.floor(cell / sheet.columns) * sheet.height;
		if (colors) {
			writeColor(colors, moment, n.luck[index]!, next);
		} else {
			const tint = n.tint[index]!;
			next[12] = fade(color1.r, color2.r, colorDead.r, tint, moment);
			next[13] = fade(color1.g, color2.g, colorDead.g, tint, moment);
			next[14] = fade(color1.b, color2.b, colorDead.b, tint, moment);
			next[15] = fade(color1.a, color2.a, colorDead.a, tint, moment);
		}
		cloud.write(index);
	}
}

function fade(first: number, second: number, last: number, tint: number, moment: number): number {
	const born = first + (second - first) * tint;
	return born + (last - born) * moment;
}

function writeColor(points: readonly ColorGradient[], moment: number, luck: number, next: Float32Array): void {
	const { next: later, share } = locate(points, moment);
	const [before, after] = [points[Math.max(0, later - 1)]!, points[later]!];
	for (const [index, part] of (["r", "g", "b", "a"] as const).entries()) {
		const at = ({ color1, color2 }: ColorGradient) => color1[part] + ((color2 ?? color1)[part] - color1[part]) * luck;
		next[12 + index] = at(before) + (at(after) - at(before)) * share;
	}
}
