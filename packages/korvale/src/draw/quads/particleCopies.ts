import { Group } from "three/webgpu";
import { Vector3 } from "../../maths/vector3.ts";
import { Constants } from "../../misc/constants.ts";
import { locate, sortGradients } from "../../particles/gradients.ts";
import { BaseParticleSystem, type ColorGradient, ParticleSystem } from "../../particles/index.ts";
import type { Scene } from "../../scene/index.ts";
import type { DrawnKind, Stage } from "../frame/picture.ts";
import { type Facing, QuadCloud, type QuadLook } from "./quadCloud.ts";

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

/** The particles that the processor moves: a cloud of squares for each system and pass. */
export class ParticleCopies implements DrawnKind {
	readonly drawn = new Group();
	private readonly clouds = new Map<ParticleSystem, QuadCloud[]>();
	private readonly scene: Scene;
	private readonly textures: Stage["studio"]["textures"];
	private readonly look: Stage["look"];

	constructor({ scene, studio, look }: Stage) {
		this.scene = scene;
		this.textures = studio.textures;
		this.look = look;
	}

	update(): void {
		const systems = this.scene.particlesEnabled ? this.scene.particleSystems.filter((system) => system instanceof ParticleSystem) : [];
		if (this.clouds.size > 0) {
			const present = new Set(systems);
			for (const system of this.clouds.keys()) {
				if (!present.has(system)) {
					this.forget(system);
				}
			}
		}
		for (const system of systems) {
			this.updateSystem(system);
		}
	}

	private forget(system: ParticleSystem): void {
		for (const cloud of this.clouds.get(system) ?? []) {
			this.drawn.remove(cloud.drawn);
			cloud.dispose();
		}
		this.clouds.delete(system);
	}

	private updateSystem(system: ParticleSystem): void {
		const wanted = passes[system.blendMode] ?? passes[BaseParticleSystem.BLENDMODE_STANDARD]!;
		if (this.clouds.get(system)?.length !== wanted.length) {
			this.forget(system);
			const clouds = wanted.map(() => new QuadCloud());
			this.clouds.set(system, clouds);
			this.drawn.add(...clouds.map(({ drawn }) => drawn));
		}
		const { particleTexture } = system;
		const picture = particleTexture && this.textures.get(particleTexture, false);
		// While its texture is on the way, a system shows nothing rather than white squares.
		const count = particleTexture && !picture ? 0 : system.getActiveCount();
		for (const [index, cloud] of this.clouds.get(system)!.entries()) {
			cloud.reserve(count);
			writeParticles(system, count, cloud);
			const look: QuadLook = {
				picture: picture ?? null,
				writesDepth: false,
				hasFog: this.look.hasFog,
				facing: system.isBillboardBased ? facings[system.billboardMode] : "across",
				hasEvenDepth: system.useLogarithmicDepth || this.look.hasEvenDepth,
				...wanted[index]!,
			};
			cloud.show(count, look);
		}
	}

	dispose(): void {
		for (const system of [...this.clouds.keys()]) {
			this.forget(system);
		}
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
	const cells = system.isAnimationSheetEnabled ? getCells(system) : null;
	const isFlipped = system.particleTexture?.internalTexture?.isFlipped ?? false;
	next.set([0, isFlipped ? 1 : 0, 1, isFlipped ? -1 : 1], 8);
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
		if (cells) {
			cells.write(moment, n.cell[index]!, next);
		}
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

/** Finds a particle's cell on the sheet. */
function getCells(system: ParticleSystem): { write(moment: number, start: number, next: Float32Array): void } | null {
	const { startSpriteCellID: from, endSpriteCellID: to, spriteCellChangeSpeed, spriteCellWidth, spriteCellHeight } = system;
	const { width, height } = system.particleTexture?.getSize() ?? { width: 0, height: 0 };
	if (!(width > 0 && spriteCellWidth > 0 && spriteCellHeight > 0)) {
		return null;
	}
	const isFlipped = system.particleTexture!.internalTexture?.isFlipped ?? false;
	const columns = Math.max(1, Math.floor(width / spriteCellWidth));
	const count = Math.max(0, to - from) + 1;
	const [across, down] = [spriteCellWidth / width, spriteCellHeight / height];
	return {
		write(moment, start, next) {
			const run = Math.floor(start * count) + Math.floor(Math.min(0.9999, moment) * count * spriteCellChangeSpeed);
			const cell = from + (run % count);
			const top = Math.floor(cell / columns) * down;
			next[8] = (cell % columns) * across;
			next[9] = isFlipped ? 1 - top : top;
			next[10] = across;
			next[11] = isFlipped ? -down : down;
		},
	};
}
