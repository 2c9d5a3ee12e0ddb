import { type ComputeNode, StorageBufferAttribute, type Texture } from "three/webgpu";
import { minLife, type ParticleStep } from "../../particles/gpuParticleSystem.ts";
import type { GPUParticleSystem, ParticleEmitter } from "../../particles/index.ts";
import type { SlotRing } from "../../particles/slotRing.ts";
import { noteChange } from "../changes.ts";
import type { SharedResources } from "../frame/renderView.ts";
import { limitCopies } from "../threeInternals/compute.ts";
import { detailsOf, type StorageBufferInternals } from "../threeInternals/internals.ts";
import { textureInput } from "../threeInternals/textureInput.ts";
import { asNode, tsl, type Value } from "../tsl.ts";
import { emitParticle, emitterRows, writeEmitter } from "./gpuEmitters.ts";
import { findMiddle, getLookRows, readLook, writeLook } from "./particleLook.ts";
import { QuadPasses } from "./quadPasses.ts";
import type { Quad, QuadLook } from "./quadShader.ts";
import { VectorUniforms } from "./vectorUniforms.ts";
import { readQuadCorner, VertexIdQuads } from "./vertexIdQuads.ts";

const { int, float, vec4, mix, storage } = tsl;

const stepRows = [
	/** Slots that get new particles: two ranges. */
	"spawned",
	/** Seconds; a random offset into the random textures; their widths. */
	"time",
	"gravity",
	/** Lowest and highest, of two values each. */
	"lifeAndPower",
	"sizeAndSpin",
	/** Rows of the emitter's world matrix. */
	"x",
	"y",
	"z",
	"center",
	/** The emitter's velocity. */
	"drift",
	...emitterRows,
] as const;

/** Three storage buffers of vec4: position and age; velocity and lifetime; size, spin, and random numbers for colour and first cell. */
interface Lists {
	attributes: StorageBufferAttribute[];
	slots: SlotRing;
	position: Value;
	velocity: Value;
	looks: Value;
}

function makeLists(slots: SlotRing): Lists {
	// Compute shaders run in workgroups, the last of which may reach beyond the capacity.
	const count = Math.ceil(slots.capacity / 64) * 64;
	const zeros = new Float32Array(count * 4);
	const attributes = [0, 1, 2].map(() => new StorageBufferAttribute(zeros, 4));
	// WebGL copies them into textures, where any vertex of a quad finds its particle.
	const [position, velocity, looks] = attributes.map((attribute) => storage(attribute, "vec4", count).setPBO(true)) as [
		Value,
		Value,
		Value,
	];
	return { attributes, slots, position, velocity, looks };
}

/** Particles that live on the GPU alone: a compute shader moves them, and their quads read its buffers. */
export class GpuParticles {
	private readonly system: GPUParticleSystem;
	private readonly shared: SharedResources;
	private readonly quads = new VertexIdQuads();
	private readonly steps = new VectorUniforms(stepRows);
	private readonly look = new VectorUniforms(getLookRows(0));
	private lists: Lists;
	private passes: QuadPasses;
	private program: { node: ComputeNode; emitter: string; random: [Value, Value] } | null = null;
	readonly drawn;
	readonly middle;

	constructor(system: GPUParticleSystem, shared: SharedResources) {
		this.system = system;
		this.shared = shared;
		this.lists = makeLists(system._slots);
		this.passes = new QuadPasses(() => this.readQuad());
		this.drawn = this.passes.drawn;
		this.middle = this.passes.middle;
	}

	/** `isShown` false: its texture is still loading, or its mesh is switched off. They go on moving, but none is drawn. */
	update(isShown: boolean, looks: readonly QuadLook[]): void {
		const { system } = this;
		if (this.lists.slots !== system._slots) {
			this.forgetLists();
			this.lists = makeLists(system._slots);
		}
		for (const step of system._takeSteps()) {
			this.run(step);
		}
		writeLook(system, (row, ...numbers) => this.look.write(row, ...numbers));
		const { used } = system._slots;
		this.quads.count = used;
		findMiddle([system], this.passes.middle);
		this.passes.show(this.quads.geometry, isShown && (used > 0 || !system.getScene().keepsShadowsCurrent), looks);
	}

	private run({ seconds, spawned, drift }: ParticleStep): void {
		const { system, steps, shared } = this;
		const { used } = system._slots;
		if (used === 0) {
			return;
		}
		const random = [system._randomTexture, system._randomTexture2].map((texture) => shared.textures.get(texture, false));
		if (!random[0] || !random[1]) {
			return;
		}
		const { particleEmitterType: emitter, gravity } = system;
		const { m } = system._getEmitterMatrix();
		const program = this.getProgram(emitter, random as [Texture, Texture]);
		steps.write("spawned", ...spawned);
		const [width, width2] = [system._randomTexture, system._randomTexture2].map((texture) => texture.getSize().width) as [number, number];
		steps.write("time", seconds, Math.floor(Math.random() * 65536), width, width2);
		steps.write("gravity", gravity.x, gravity.y, gravity.z);
		steps.write("lifeAndPower", system.minLifeTime, system.maxLifeTime, system.minEmitPower, system.maxEmitPower);
		steps.write("sizeAndSpin", system.minSize, system.maxSize, system.minAngularSpeed, system.maxAngularSpeed);
		for (const [index, name] of (["x", "y", "z", "center"] as const).entries()) {
			steps.write(name, m[index * 4]!, m[index * 4 + 1]!, m[index * 4 + 2]!);
		}
		steps.write("drift", drift.x, drift.y, drift.z);
		writeEmitter(emitter, steps);
		limitCopies(this.lists.attributes as StorageBufferInternals[], used); // see `makeLists`
		void shared.renderer.compute(program, used);
		noteChange();
	}

	/** One for each shape of emitter. */
	private getProgram(emitter: ParticleEmitter, random: [Texture, Texture]): ComputeNode {
		const name = emitter.getClassName();
		if (this.program?.emitter !== name) {
			this.program?.node.dispose();
			const nodes = random.map((texture) => textureInput(texture)) as [Value, Value];
			this.program = { node: this.makeProgram(emitter, nodes), emitter: name, random: nodes };
		}
		[this.program.random[0].value, this.program.random[1].value] = random;
		return this.program.node;
	}

	private makeProgram(emitter: ParticleEmitter, random: [Value, Value]): ComputeNode {
		const read = (name: (typeof stepRows)[number]) => this.steps.row(name);
		const step = tsl.Fn((_inputs, builder) => {
			// On WebGL compute shaders run as if they drew a point for each element.
			const slot = detailsOf(builder).isAvailable("storageBuffer") ? tsl.instanceIndex : tsl.vertexIndex;
			const [position, velocity, looks] = [this.lists.position, this.lists.velocity, this.lists.looks].map((list) =>
				list.element(slot),
			) as [Value, Value, Value];
			const spawned = read("spawned");
			const number = float(slot).toVar();
			const isBorn = number
				.greaterThanEqual(spawned.x)
				.and(number.lessThan(spawned.y))
				.or(number.greaterThanEqual(spawned.z).and(number.lessThan(spawned.w)));
			const time = read("time");
			tsl
				.If(isBorn, () => {
					const [positionRandom, directionRandom, life, kind] = [0, 1, 2, 3].map((draw) => readRandom(random, time, int(slot), draw)) as [
						Value,
						Value,
						Value,
						Value,
					];
					const [from, direction] = emitParticle(emitter, read, positionRandom, directionRandom);
					const { lifeAndPower, sizeAndSpin } = { lifeAndPower: read("lifeAndPower"), sizeAndSpin: read("sizeAndSpin") };
					const power = mix(lifeAndPower.z, lifeAndPower.w, life.y);
					const transformed = (vector: Value) =>
						read("x").xyz.mul(vector.x).add(read("y").xyz.mul(vector.y)).add(read("z").xyz.mul(vector.z));
					// Born at any moment of the frame, and anywhere on the emitter's way: otherwise, fast ones would fly in clumps.
					const passed = kind.z.mul(time.x).toVar();
					const speed = transformed(direction.toVar()).mul(power).toVar();
					const start = transformed(from.toVar()).add(read("center").xyz);
					position.assign(vec4(start.add(speed.sub(read("drift").xyz).mul(passed)), passed));
					velocity.assign(vec4(speed, mix(lifeAndPower.x, lifeAndPower.y, life.x).max(minLife)));
					looks.assign(vec4(mix(sizeAndSpin.x, sizeAndSpin.y, life.z), mix(sizeAndSpin.z, sizeAndSpin.w, life.w), kind.x, kind.y));
				})
				.Else(() => {
					const newVelocity = velocity.xyz.add(read("gravity").xyz.mul(time.x)).toVar();
					position.assign(vec4(position.xyz.add(newVelocity.mul(time.x)), position.w.add(time.x)));
					velocity.assign(vec4(newVelocity, velocity.w));
				});
			return undefined;
		});
		return asNode<ComputeNode>(step().computeKernel());
	}

	private readQuad(): Quad {
		const { quad, corner } = readQuadCorner();
		const { lists } = this;
		const [position, velocity, looks] = [lists.position, lists.velocity, lists.looks].map((list) => list.element(quad).toVar()) as [
			Value,
			Value,
			Value,
		];
		const normalizedAge = position.w.div(velocity.w.max(minLife)).toVar();
		// Dead particles are quads without a size.
		const size = tsl.select(position.w.lessThan(velocity.w), looks.x, 0).toVar();
		return readLook((row) => this.look.row(row), 0, {
			corner,
			position: position.xyz,
			rotation: looks.y.mul(position.w),
			width: size,
			height: size,
			normalizedAge,
			random: looks.z,
			cellRandom: looks.w,
		});
	}

	private forgetLists(): void {
		this.program?.node.dispose();
		this.program = null;
		this.passes.dispose();
		for (const attribute of this.lists.attributes) {
			attribute.dispose();
			// See `makeLists`.
			(attribute as StorageBufferInternals).pbo?.dispose();
		}
	}

	dispose(): void {
		this.forgetLists();
		this.quads.dispose();
	}
}

/**
 * Four random numbers of a new particle. Neighbours take other texels each time, and those further on another choice of
 * them: so even small textures give many different particles.
 */
function readRandom(random: [Value, Value], time: Value, slot: Value, draw: number): Value {
	const texture = random[draw % 2]!;
	const width = int(draw % 2 === 0 ? time.z : time.w).toVar();
	const round = slot.div(width).toVar();
	const at = slot
		.sub(round.mul(width))
		.mul(int([1, 37, 113, 211][draw]!))
		.add(round.mul(int([17, 5, 59, 131][draw]!)))
		.add(int(time.y).mul(int([1, 3, 7, 13][draw]!)))
		.toVar();
	return texture.load(tsl.ivec2(at.sub(at.div(width).mul(width)), int(0))).toVar();
}
