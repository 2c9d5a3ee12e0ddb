import { Group, type Object3D } from "three/webgpu";
import { Constants } from "../../misc/constants.ts";
import { BaseParticleSystem, GPUParticleSystem, ParticleSystem } from "../../particles/index.ts";
import type { Scene } from "../../scene/index.ts";
import type { DrawnKind, Stage } from "../frame/picture.ts";
import { CardParticles } from "./cardParticles.ts";
import { CountedParticles } from "./countedParticles.ts";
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
