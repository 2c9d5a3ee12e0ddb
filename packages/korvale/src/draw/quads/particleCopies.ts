/*
 * Each frame, `update` sorts the scene's particle systems into copies that can be drawn: one for
 * each GPU system, and one for each group of CPU systems that share a blend mode, facing, depth,
 * texture and number of colour points. The copies stay in two maps between frames, since new ones
 * are only made when a system or key is not found there. Both kinds are hung into `drawn`, and
 * their middles into the shared `between` set, and both are taken out together when a copy is
 * dropped. GPU copies go as soon as their system is no longer listed, while CPU copies outlive
 * their last system for some time.
 */
import { Group, type Texture } from "three/webgpu";
import { Constants } from "../../misc/constants.ts";
import { BaseParticleSystem, GPUParticleSystem, ParticleSystem } from "../../particles/index.ts";
import type { Scene } from "../../scene/index.ts";
import type { Renderable, RenderView, SceneContext } from "../frame/renderView.ts";
import type { SeenValues } from "../seenValues.ts";
import { CpuParticles } from "./cpuParticles.ts";
import { GpuParticles } from "./gpuParticles.ts";
import { getColorPoints } from "./particleLook.ts";
import type { Facing, QuadLook } from "./quadShader.ts";

/** Blend modes, each as one or two passes over the same quads. */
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

/**
 * Both stretched modes give "along", so systems of either kind can end up in one group.
 */
const facings: Record<number, Facing> = {
	[ParticleSystem.BILLBOARDMODE_ALL]: "camera",
	[ParticleSystem.BILLBOARDMODE_Y]: "upright",
	[ParticleSystem.BILLBOARDMODE_STRETCHED]: "along",
	[ParticleSystem.BILLBOARDMODE_STRETCHED_LOCAL]: "along",
};

/** Shaders are kept for so many milliseconds after the last system that needs them, as scripts often clone short effects. */
const keptFor = 10_000;

/** Systems that look alike. */
interface Alike {
	/** Those with particles. */
	systems: ParticleSystem[];
	/**
	 * One for each pass of the blend mode, taken from the first system of the group.
	 */
	looks: QuadLook[];
	pointCount: number;
}

/** All particles of a scene. */
export class ParticleCopies implements Renderable {
	readonly drawn = new Group();
	/** Each of these systems lives on the GPU. */
	private readonly onGpu = new Map<GPUParticleSystem, GpuParticles>();
	/** Of the others, those that look alike are drawn together. */
	private readonly onCpu = new Map<string, CpuParticles>();
	private readonly scene: Scene;
	private readonly shared: SceneContext["shared"];
	private readonly look: SceneContext["look"];
	private readonly between: SceneContext["meshes"]["groups"]["between"];

	constructor({ scene, shared, look, meshes }: SceneContext) {
		this.between = meshes.groups.between;
		this.scene = scene;
		this.shared = shared;
		this.look = look;
	}

	update(): void {
		const gpuSystems = new Set<GPUParticleSystem>();
		const groups = new Map<string, Alike>();
		// With particles disabled the list counts as empty, so GPU copies are disposed in this
		// same call, while CPU copies are hidden and wait for their time to run out.
		for (const system of this.scene.particlesEnabled ? this.scene.particleSystems : []) {
			const texture = system.particleTexture && this.shared.textures.get(system.particleTexture, false);
			// While its texture is loading, a system shows nothing rather than white quads.
			const isShown = !system._isSwitchedOff && (!system.particleTexture || texture !== null);
			if (system instanceof GPUParticleSystem) {
				gpuSystems.add(system);
				this.getOnGpu(system).update(isShown, this.getLooks(system, texture));
			} else if (system instanceof ParticleSystem && (!system.particleTexture || texture)) {
				// A system without living particles still joins, so that its group and shader stay
				// known.
				this.join(groups, system, texture, isShown && system.isAlive);
			}
		}
		const now = performance.now();
		for (const [key, { systems, looks, pointCount }] of groups) {
			// Games would halt while the shader is built for an effect that a script starts.
			if (systems.length > 0 || !this.scene.keepsShadowsCurrent || this.onCpu.has(key)) {
				const particles = this.getOnCpu(key, pointCount);
				particles.update(systems, looks);
				particles.lastListed = now;
			}
		}
		for (const [key, particles] of this.onCpu) {
			// A copy that is kept without a group still holds the quads of its last update, so it
			// has to be hidden.
			particles.drawn.visible = groups.has(key);
		}
		this.forgetOthers(this.onGpu, (system) => gpuSystems.has(system));
		this.forgetOthers(this.onCpu, (_key, { lastListed }) => now - lastListed < keptFor);
	}

	isIdle({ scene }: RenderView, seen: SeenValues): boolean {
		seen.seeList(scene, "particleSystems");
		// Copies that wait for disposal count too, as only `update` can drop them.
		return scene.particleSystems.length === 0 && this.onGpu.size === 0 && this.onCpu.size === 0;
	}

	private join(groups: Map<string, Alike>, system: ParticleSystem, texture: Texture | null, isShown: boolean): void {
		const pointCount = getColorPoints(system).length;
		const isLogarithmic = system.useLogarithmicDepth;
		// The key has to hold all that `getLooks` reads from a system, because the looks of the
		// first one serve the whole group. Fog is the same for the whole scene and can be left
		// out.
		const key = `${system.blendMode} ${getFacing(system)} ${isLogarithmic} ${texture?.id ?? ""} ${pointCount}`;
		const group = groups.get(key) ?? { systems: [], looks: this.getLooks(system, texture), pointCount };
		groups.set(key, group);
		if (isShown) {
			group.systems.push(system);
		}
	}

	private getLooks(system: BaseParticleSystem, texture: Texture | null): QuadLook[] {
		// An unknown blend mode is drawn like the standard one.
		return (passes[system.blendMode] ?? passes[BaseParticleSystem.BLENDMODE_STANDARD]!).map((pass) => ({
			texture,
			writesDepth: false,
			hasFog: this.look.hasFog,
			facing: system instanceof ParticleSystem ? getFacing(system) : "camera",
			hasLogarithmicDepth: system.useLogarithmicDepth || this.look.hasLogarithmicDepth,
			...pass,
		}));
	}

	private getOnGpu(system: GPUParticleSystem): GpuParticles {
		let particles = this.onGpu.get(system);
		if (!particles) {
			particles = new GpuParticles(system, this.shared);
			this.onGpu.set(system, particles);
			this.drawn.add(particles.drawn);
			this.between.add(particles.middle);
		}
		return particles;
	}

	private getOnCpu(key: string, pointCount: number): CpuParticles {
		let particles = this.onCpu.get(key);
		if (!particles) {
			particles = new CpuParticles(pointCount);
			this.onCpu.set(key, particles);
			this.drawn.add(particles.drawn);
			this.between.add(particles.middle);
		}
		return particles;
	}

	/**
	 * Deleting the current entry while going through a Map is allowed and skips no other.
	 */
	private forgetOthers<K, P extends GpuParticles | CpuParticles>(copies: Map<K, P>, isKept: (key: K, copy: P) => boolean): void {
		for (const [key, copy] of copies) {
			if (!isKept(key, copy)) {
				this.drawn.remove(copy.drawn);
				this.between.delete(copy.middle);
				copy.dispose();
				copies.delete(key);
			}
		}
	}

	dispose(): void {
		this.forgetOthers(this.onGpu, () => false);
		this.forgetOthers(this.onCpu, () => false);
	}
}

/**
 * Without billboards the mode does not matter: a system with BILLBOARDMODE_Y still gives "across"
 * then.
 */
const getFacing = ({ isBillboardBased, billboardMode }: ParticleSystem): Facing =>
	isBillboardBased ? (facings[billboardMode] ?? "camera") : "across";
