/*
 * One class stands for all kinds of particle blocks. The class name is the key to two tables of
 * kinds, and it also decides whether a block holds a value or a texture, which plain fields it has
 * and what its output gives.
 */
import { BlockValueTypes, classNameOfBlock, GraphBlock } from "../../graphs/graphBlock.ts";
import type { PlainRecord } from "../../misc/plainRecord.ts";
import { ownParticleKinds, type ParticleBlockKind, type PlugType, particleBlockKinds } from "./particleBlockKinds.ts";

const valueFields = ["name", "type", "min", "max", "comments"] as const;
const textureFields = ["name", "comments", "url", "textureDataUrl", "metadata"] as const;
const otherFields = ["name", "comments"] as const;

/**
 * Types that aren't listed, such as Float, count as "number" in getOutputTypes.
 */
const typesOfValues: Record<number, PlugType> = { [BlockValueTypes.Vector3]: "vector", [BlockValueTypes.Color4]: "color" };

/** A block of a set of particle systems. */
export class NodeParticleBlock extends GraphBlock {
	/** Of texture sources: a file, or an image that is embedded here. Either will do. */
	url: string | null = null;
	textureDataUrl: string | null = null;
	metadata: PlainRecord | null = null;

	constructor(className: string, name = className) {
		// hasOwn keeps out names that every object inherits, such as "toString". The getter kind
		// relies on this test.
		if (!Object.hasOwn(particleBlockKinds, className) && !Object.hasOwn(ownParticleKinds, className)) {
			throw new Error(`there is no block of the kind "${className}"`);
		}
		super(className, name);
	}

	override get kind(): Omit<ParticleBlockKind, "make"> {
		return particleBlockKinds[this._className] ?? ownParticleKinds[this._className]!; // tested when it was made
	}

	override get hasValue(): boolean {
		return this.isInput;
	}

	get isTexture(): boolean {
		return this._className === "ParticleTextureSourceBlock";
	}

	protected override get _plainFields() {
		return this.isInput ? valueFields : this.isTexture ? textureFields : otherFields;
	}

	override getOutputTypes(output: string): readonly string[] {
		return this.isInput ? [typesOfValues[this.type] ?? "number"] : super.getOutputTypes(output);
	}

	static Parse(record: PlainRecord): NodeParticleBlock {
		// The constructor refuses unknown kinds before any field is read.
		const block = new NodeParticleBlock(classNameOfBlock(record));
		block._readRecord(record);
		return block;
	}
}
