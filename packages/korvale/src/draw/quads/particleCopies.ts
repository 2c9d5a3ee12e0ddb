import { Group, type Texture } from "three/webgpu";
import { Constants } from "../../misc/constants.ts";
import { BaseParticleSystem, GPUParticleSystem, ParticleSystem } from "../../particles/index.ts";
import type { Scene } from "../../scene/index.ts";
import type { DrawnKind, Picture, Stage } from "../frame/picture.ts";
import type { SeenValues } from "../seenValues.ts";
import { CardParticles } from "./cardParticles.ts";
import { CountedParticles } from "./countedParticles.ts";
import { getColorPoints } from "./particleLook.ts";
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

/** Systems that look alike. */
interface Alike {
	systems: ParticleSystem[];
	looks: QuadLook[];
	pointCount: number;
}

/** All particles of a scene. */
export class ParticleCopies implements DrawnKind {
	readonly drawn = new Group();
	/** Each of these systems lives on the graphics card. */
	private readonly cards = new Map<GPUParticleSystem, CardParticles>();
	/** Of the others, those that look alike are drawn together. */
	private readonly counted = new Map<string, CountedParticles>();
	private readonly scene: Scene;
	private readonly studio: Stage["studio"];
	private readonly look: Stage["look"];
	private readonly between: Stage["meshes"]["between"];

	constructor({ scene, studio, look, meshes }: Stage) {
		this.between = meshes.between;
		this.scene = scene;
		this.studio = studio;
		this.look = look;
	}

	update(): void {
		const cards = new Set<GPUParticleSystem>();
		const groups = new Map<string, Alike>();
		for (const system of this.scene.particlesEnabled ? this.scene.particleSystems : []) {
			const picture = system.particleTexture && this.studio.textures.get(system.particleTexture, false);
			// While its texture is on the way, a system shows nothing rather than white squares.
			const isShown = !system._isSwitchedOff && (!system.particleTexture || picture !== null);
			if (system instanceof GPUParticleSystem) {
				cards.add(system);
				this.getCard(system).show(isShown, this.getLooks(system, picture));
			} else if (system instanceof ParticleSystem && isShown && system.isAlive) {
				this.join(groups, system, picture);
			}
		}
		for (const [key, { systems, looks, pointCount }] of groups) {
			this.getCounted(key, pointCount).show(systems, looks);
		}
		this.forgetOthers(this.cards, cards);
		this.forgetOthers(this.counted, groups);
	}

	rests({ scene }: Picture, seen: SeenValues): boolean {
		seen.seeList(scene, "particleSystems");
		return scene.particleSystems.length === 0 && this.cards.size === 0 && this.counted.size === 0;
	}

	private join(groups: Map<string, Alike>, system: ParticleSystem, picture: Texture | null): void {
		const pointCount = getColorPoints(system).length;
		const isEven = system.useLogarithmicDepth;
		const key = `${system.blendMode} ${getFacing(system)} ${isEven} ${picture?.id ?? ""} ${pointCount}`;
		const group = groups.get(key);
		if (group) {
			group.systems.push(system);
		} else {
			groups.set(key, { systems: [system], looks: this.getLooks(system, picture), pointCount });
		}
	}

	private getLooks(system: BaseParticleSystem, picture: Texture | null): QuadLook[] {
		return (passes[system.blendMode] ?? passes[BaseParticleSystem.BLENDMODE_STANDARD]!).map((pass) => ({
			picture,
			writesDepth: false,
			hasFog: this.look.hasFog,
			facing: system instanceof ParticleSystem ? getFacing(system) : "camera",
			hasEvenDepth: system.useLogarithmicDepth || this.look.hasEvenDepth,
			...pass,
		}));
	}

	private getCard(system: GPUParticleSystem): CardParticles {
		let card = this.cards.get(system);
		if (!card) {
			card = new CardParticles(system, this.studio);
			this.cards.set(system, card);
			this.drawn.add(card.drawn);
			this.between.add(card.middle);
		}
		return card;
	}

	private getCounted(key: string, pointCount: number): CountedParticles {
		let counted = this.counted.get(key);
		if (!counted) {
			counted = new CountedParticles(pointCount);
			this.counted.set(key, counted);
			this.drawn.add(counted.drawn);
			this.between.add(counted.middle);
		}
		return counted;
	}

	private forgetOthers<K>(copies: Map<K, CardParticles | CountedParticles>, kept: { has(key: K): boolean }): void {
		for (const [key, copy] of copies) {
			if (!kept.has(key)) {
				this.drawn.remove(copy.drawn);
				this.between.delete(copy.middle);
				copy.dispose();
				copies.delete(key);
			}
		}
	}

	dispose(): void {
		this.forgetOthers(this.cards, new Set());
		this.forgetOthers(this.counted, new Set());
	}
}

const getFacing = ({ isBillboardBased, billboardMode }: ParticleSystem): Facing =>
	isBillboardBased ? (facings[billboardMode] ?? "camera") : "across";
