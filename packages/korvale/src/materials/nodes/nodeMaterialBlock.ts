/*
 * Holds one block of a material graph. Its class name selects an entry in one of two tables of
 * kinds, and that entry supplies its options. Saving and reading go through the base class, which
 * gets the list of plain fields from here; this code adds the texture of the two texture kinds.
 * Wires are connected later, by whoever reads the whole graph.
 */
import { BlockValueTypes, classNameOfBlock, GraphBlock } from "../../graphs/graphBlock.ts";
import type { PlainRecord } from "../../misc/plainRecord.ts";
import type { Scene } from "../../scene/index.ts";
import type { BaseTexture } from "../../textures/baseTexture.ts";
import { Texture } from "../../textures/texture.ts";
import { type BlockKind, blockKinds, ownKinds, type PlugType, sources } from "./blockKinds.ts";

export const NodeMaterialBlockConnectionPointTypes = BlockValueTypes;

const textureKinds = ["TextureBlock", "ImageSourceBlock"];

const typesOfValues: Record<number, PlugType> = {
	[BlockValueTypes.Vector2]: "vector2",
	[BlockValueTypes.Vector3]: "vector3",
	[BlockValueTypes.Vector4]: "vector4",
	[BlockValueTypes.Color3]: "vector3",
	[BlockValueTypes.Color4]: "vector4",
	[BlockValueTypes.Matrix]: "matrix",
};

const plainFields = ["name", "type", "source", "option", "min", "max", "comments", "visibleInInspector", "groupInInspector"] as const;

export class NodeMaterialBlock extends GraphBlock {
	/** For input blocks: where the value comes from, instead of `value`; see `sources`. */
	source: string | null = null;
	texture: BaseTexture | null = null;
	/** The selected option of the block, such as a function. */
	option = "";
	visibleInInspector = false;
	groupInInspector = "";

	constructor(className: string, name = className) {
		// Checked before anything else, because `kind` later takes the entry for granted.
		if (!(blockKinds[className] ?? ownKinds[className])) {
			throw new Error(`there is no block of the kind "${className}"`);
		}
		super(className, name);
		// Must come after `super`, since the field's own initialiser first sets it to an empty
		// string.
		this.option = this.kind.options?.[0] ?? "";
	}

	override get kind(): Omit<BlockKind, "make"> {
		return blockKinds[this._className] ?? ownKinds[this._className]!; // checked when it was created
	}

	override getOutputTypes(output: string): readonly string[] {
		if (!this.isInput) {
			return super.getOutputTypes(output);
		}
		// A Color3 travels as "vector3"; value types not in the table count as "number", and a
		// source without a listed type as "vector2".
		return [this.source === null ? (typesOfValues[this.type] ?? "number") : (sources[this.source]?.type ?? "vector2")];
	}

	override get hasValue(): boolean {
		return this.isInput && this.source === null;
	}

	protected override get _plainFields() {
		return plainFields;
	}

	get isTexture(): boolean {
		return textureKinds.includes(this._className);
	}

	override serialize(): PlainRecord {
		const record = super.serialize();
		if (this.isTexture) {
			record.texture = this.texture?.serialize() ?? null;
		}
		return record;
	}

	/** Without its connections, because the other blocks may not exist yet. */
	static Parse(record: PlainRecord, scene: Scene, rootUrl: string): NodeMaterialBlock {
		const block = new NodeMaterialBlock(classNameOfBlock(record));
		block._readRecord(record);
		// A texture block whose record has no texture keeps null.
		if (block.isTexture && record.texture) {
			block.texture = Texture.Parse(record.texture, scene, rootUrl);
		}
		return block;
	}
}
