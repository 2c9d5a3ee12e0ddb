/*
 * Holds a graph of particle blocks, saves and loads it, and turns it into particle systems. For a
 * build, a SetBuilder starts at each system block and works backwards through the connections,
 * keeping every result it gets so that shared blocks are shared in the outcome as well. The values
 * that reach a system block are then written to a new system through the apply table, by the name
 * of the input. The graph itself stays as it is and can be built again.
 */
import { BlockValueTypes, readBlocks, refuseCycles } from "../../graphs/graphBlock.ts";
import { Color4 } from "../../maths/color.ts";
import { Vector3 } from "../../maths/vector3.ts";
import { CopyRecord, type PlainRecord } from "../../misc/plainRecord.ts";
import { RegisterClass } from "../../misc/registries.ts";
import { Tools } from "../../misc/tools.ts";
import { NextUniqueId } from "../../misc/uniqueId.ts";
import type { Scene } from "../../scene/index.ts";
import { BaseTexture, Texture } from "../../textures/index.ts";
import type { BaseParticleSystem } from "../baseParticleSystem.ts";
import { GPUParticleSystem } from "../gpuParticleSystem.ts";
import { ParticleSystem } from "../particleSystem.ts";
import { NodeParticleBlock } from "./particleBlock.ts";
import {
	getEnds,
	getRangeContent,
	type PlugValue,
	particleBlockKinds,
	type RangeContent,
	toColors,
	toFactors,
	ValueGradient,
} from "./particleBlockKinds.ts";
import { ParticleSystemSet } from "./particleSystemSet.ts";
import { softDot } from "./softDot.ts";

/** A graph of blocks that describes one or more particle systems. After changes of the graph, build it again. */
export class NodeParticleSystemSet {
	/**
	 * Records hold neither of these ids, so a set that was parsed has new ones.
	 */
	id = Tools.RandomId();
	uniqueId = NextUniqueId();
	name: string;
	/**
	 * The system blocks are built in this order. A source that is connected but not listed here
	 * would be left out of the record.
	 */
	attachedBlocks: NodeParticleBlock[] = [];
	/** The layout of the graph in its editor. */
	editorData: PlainRecord | null = null;
	/** Where the graph's pictures are. */
	rootUrl = "";

	constructor(name: string) {
		this.name = name;
	}

	getClassName(): string {
		return "NodeParticleSystemSet";
	}

	get systemBlocks(): NodeParticleBlock[] {
		// The ending fits both ParticleSystemBlock and GPUParticleSystemBlock.
		return this.attachedBlocks.filter((block) => block.getClassName().endsWith("ParticleSystemBlock"));
	}

	/** Sparks that rise from a small circle, in metres. */
	setToDefault(): void {
		// Empties the graph first, so that a second call doesn't add the blocks again. The name
		// and rootUrl stay.
		this.dispose();
		const make = (className: string, name: string, inputs: Record<string, NodeParticleBlock> = {}) => {
			const block = new NodeParticleBlock(className, name);
			for (const [input, from] of Object.entries(inputs)) {
				block.connect(input, from);
			}
			this.attachedBlocks.push(block);
			return block;
		};
		const input = (name: string, value: number | Vector3 | Color4) => {
			const block = make("InputBlock", name);
			block.value = value;
			// getOutputTypes answers by this type, so it is set before the block gets connected to
			// anything.
			block.type =
				typeof value === "number" ? BlockValueTypes.Float : value instanceof Vector3 ? BlockValueTypes.Vector3 : BlockValueTypes.Color4;
			return block;
		};
		const range = (name: string, low: number, high: number) =>
			make("RangeBlock", name, { low: input(`Lowest ${name}`, low), high: input(`Highest ${name}`, high) });
		const dot = make("ParticleTextureSourceBlock", "Soft Dot");
		dot.textureDataUrl = softDot;
		// No capacity is connected, so addSystem takes 1000. That is plenty: 100 particles a
		// second that live for at most 2 seconds make about 200 at once.
		make("ParticleSystemBlock", "Particle System", {
			texture: dot,
			shape: make("ConeShapeBlock", "Cone", { radius: input("Radius", 0.2), angle: input("Angle", 0.8) }),
			emitRate: input("Rate", 100),
			emitPower: range("Power", 0.5, 1),
			lifeTime: range("Life Time", 1, 2),
			size: range("Size", 0.05, 0.15),
			color: input("Color", new Color4(1, 0.6, 0.2, 1)),
			colorDead: input("Dead Color", new Color4(0.4, 0, 0, 0)),
			gravity: input("Gravity", new Vector3(0, 10, 0)),
		});
	}

	/** Makes the systems of the graph. They wait for their start. Fails where the graph can't be built, and then leaves nothing behind. */
	async buildAsync(scene: Scene, isVerbose = false, rootUrl = this.rootUrl): Promise<ParticleSystemSet> {
		// SetBuilder follows connections recursively and keeps a result only once its sources are
		// done, so a cycle would never end there. Nothing has been made yet that would need
		// cleaning up.
		refuseCycles(this.attachedBlocks);
		const builder = new SetBuilder(scene, rootUrl);
		const { systems } = builder;
		try {
			for (const block of this.systemBlocks) {
				builder.addSystem(block);
			}
		} catch (error) {
			builder.dispose();
			throw error;
		}
		if (isVerbose) {
			console.info(`"${this.name}" has ${systems.length} particle systems.`);
		}
		return new ParticleSystemSet(systems);
	}

	serialize(): PlainRecord {
		return {
			customType: "KORVALE.NodeParticleSystemSet",
			name: this.name,
			blocks: this.attachedBlocks.map((block) => block.serialize()),
			...(this.editorData && { editorData: CopyRecord(this.editorData) }),
		};
	}

	/** Fails for graphs that are broken, and tells why. Scripts may also have the set that was made of a file already. */
	static Parse(source: PlainRecord | NodeParticleSystemSet): NodeParticleSystemSet {
		// Going through a record gives the new set blocks of its own. serialize leaves rootUrl
		// out, which is why it is read from the source below.
		const record = source instanceof NodeParticleSystemSet ? source.serialize() : source;
		if (record.customType !== "KORVALE.NodeParticleSystemSet") {
			throw new Error("it is not a node particle system set");
		}
		const set = new NodeParticleSystemSet(record.name ?? "");
		set.attachedBlocks = readBlocks(record, NodeParticleBlock.Parse);
		set.rootUrl = source.rootUrl ?? "";
		set.editorData = record.editorData ? CopyRecord(record.editorData) : null;
		return set;
	}

	/** The systems that were built live on by themselves. */
	dispose(): void {
		this.attachedBlocks = [];
		this.editorData = null;
	}
}

/** Works out a graph, each block once, or twice when a range or gradient is wanted of numbers and of colours. */
class SetBuilder {
	readonly systems: BaseParticleSystem[] = [];
	/**
	 * Kept apart by content, because the same range or gradient block can have one result for
	 * numbers and another for colours.
	 */
	private readonly _known = {
		number: new Map<NodeParticleBlock, PlugValue>(),
		color: new Map<NodeParticleBlock, PlugValue>(),
	};

	constructor(
		private readonly _scene: Scene,
		private readonly _rootUrl: string,
	) {}

	/** The last input of the chain says what ranges and gradients are made of. */
	private _inputs(block: NodeParticleBlock, content: RangeContent = "number"): Record<string, PlugValue | undefined> {
		// Content travels against the connections: an input that names one decides for everything
		// behind it, others pass on what they were given. Inputs without a connection don't appear
		// in the result at all.
		const { types } = block.kind;
		return Object.fromEntries(
			[...block.connections].map(([name, { block: from }]) => [name, this._output(from, getRangeContent(types[name]!) ?? content)]),
		);
	}

	private _output(block: NodeParticleBlock, content: RangeContent): PlugValue {
		const known = this._known[content];
		let value = known.get(block);
		// A result of undefined isn't kept and is worked out again for the next reader. All others
		// are handed out as the same object each time.
		if (value === undefined) {
			value = block.isInput
				? block.value
				: block.isTexture
					? this._makeTexture(block)
					: particleBlockKinds[block.getClassName()]!.make(this._inputs(block, content), content); // systems give nothing to others
			known.set(block, value);
		}
		return value;
	}

	private _makeTexture({ url, textureDataUrl, metadata }: NodeParticleBlock): BaseTexture {
		// An embedded image goes before a file. It serves as both name and address of the texture.
		const name = textureDataUrl || url || "";
		return Texture.Parse({ name, url: name, metadata }, this._scene, this._rootUrl)!; // records of this kind give one
	}

	addSystem(block: NodeParticleBlock): void {
		// Sources come first: if one of them fails, no system has been made for this block.
		const inputs = this._inputs(block);
		const type = block.getClassName() === "GPUParticleSystemBlock" ? GPUParticleSystem : ParticleSystem;
		const system = new type(block.name, (inputs["capacity"] as number | undefined) ?? 1000, this._scene);
		// Listed before its values are applied, so that dispose also reaches a system that fails
		// halfway.
		this.systems.push(system);
		system.isNodeGenerated = true;
		if (system instanceof ParticleSystem) {
			system.onSizeAtCreation = () => {};
		}
		for (const [name, value] of Object.entries(inputs)) {
			// Undefined values leave the system's own defaults alone. The capacity was used above
			// and has no entry in apply, so it is passed over.
			if (value !== undefined) {
				apply[name]?.(system as ParticleSystem, value as never); // only CPU systems have inputs of their own
			}
		}
	}

	dispose(): void {
		// Textures need their own turn, since one may have been made for a system whose
		// constructor then failed. They are found among the numbers, the content that addSystem
		// starts with.
		const textures = [...this._known.number.values()].filter((value) => value instanceof BaseTexture);
		for (const part of [...this.systems, ...textures]) {
			part.dispose();
		}
	}
}

type Ends = Parameters<typeof getEnds>[0];

/** What each input of a system does to it. */
const apply: Record<string, (system: ParticleSystem, value: never) => void> = {
	texture: (system, texture: BaseTexture) => (system.particleTexture = texture),
	shape: (system, shape: ParticleSystem["particleEmitterType"]) => (system.particleEmitterType = shape),
	// The sheet arrives as an object with the system's own field names: an end of 7 is already
	// endSpriteCellID: 7.
	sheet: (system, sheet: Partial<ParticleSystem>) => Object.assign(system, sheet),
	emitRate: (system, rate: number) => (system.emitRate = rate),
	stopDuration: (system, duration: number) => (system.targetStopDuration = duration),
	emitPower: (system, value: Ends) => ([system.minEmitPower, system.maxEmitPower] = getEnds<number>(value)),
	// A range from 2 to 5 gives minLifeTime 2 and maxLifeTime 5.
	lifeTime: (system, value: Ends) => ([system.minLifeTime, system.maxLifeTime] = getEnds<number>(value)),
	angularSpeed(system, value: Ends) {
		// A gradient only adds points and leaves the lowest and highest speed untouched.
		if (value instanceof ValueGradient) {
			for (const { gradient, factor1, factor2 } of toFactors(value)) {
				system.addAngularSpeedGradient(gradient, factor1, factor2);
			}
		} else {
			[system.minAngularSpeed, system.maxAngularSpeed] = getEnds<number>(value);
		}
	},
	size(system, value: Ends) {
		if (value instanceof ValueGradient) {
			for (const { gradient, factor1, factor2 } of toFactors(value)) {
				system.addSizeGradient(gradient, factor1, factor2);
			}
		} else {
			[system.minSize, system.maxSize] = getEnds<number>(value);
		}
	},
	color(system, value: Ends) {
		if (value instanceof ValueGradient) {
			for (const { gradient, color1, color2 } of toColors(value)) {
				system.addColorGradient(gradient, color1, color2);
			}
		} else {
			// Copies, because the graph keeps its colours and one block may feed several systems.
			// A shared object would carry a change in one system over to the others.
			[system.color1, system.color2] = getEnds<Color4>(value).map((color) => color.clone()) as [Color4, Color4];
		}
	},
	colorDead: (system, color: Color4) => (system.colorDead = color.clone()),
	gravity: (system, gravity: Vector3) => (system.gravity = gravity.clone()),
	offset: (system, offset: Vector3) => (system.worldOffset = offset.clone()),
	blendMode: (system, mode: number) => (system.blendMode = mode),
	// Graphs have no values for yes and no: 0 is off, and any other number is on.
	logarithmicDepth: (system, isOn: number) => (system.useLogarithmicDepth = isOn !== 0),
	isLocal: (system, isOn: number) => (system.isLocal = isOn !== 0),
	isBillboardBased: (system, isOn: number) => (system.isBillboardBased = isOn !== 0),
	billboardMode: (system, mode: number) => (system.billboardMode = mode),
};

// The same name as the customType that serialize writes and Parse insists on.
RegisterClass("KORVALE.NodeParticleSystemSet", NodeParticleSystemSet);
