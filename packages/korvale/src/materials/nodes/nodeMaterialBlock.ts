import { Color3, Color4 } from "../../maths/color.ts";
import { Vector2 } from "../../maths/vector2.ts";
import { Vector3 } from "../../maths/vector3.ts";
import { Vector4 } from "../../maths/vector4.ts";
import type { PlainRecord } from "../../misc/plainRecord.ts";
import { NextUniqueId } from "../../misc/uniqueId.ts";
import type { Scene } from "../../scene/index.ts";
import type { BaseTexture } from "../../textures/baseTexture.ts";
import { Texture } from "../../textures/texture.ts";
import { type BlockKind, blockKinds, ownKinds } from "./blockKinds.ts";

/** Files keep the numbers. */
export const NodeMaterialBlockConnectionPointTypes = {
	Float: 1,
	Int: 2,
	Vector2: 3,
	Vector3: 4,
	Vector4: 5,
	Color3: 6,
	Color4: 7,
} as const;

const vectors: Record<number, { FromArray(array: number[]): BlockValue }> = { 3: Vector2, 4: Vector3, 5: Vector4, 6: Color3, 7: Color4 };

export type BlockValue = number | Vector2 | Vector3 | Vector4 | Color3 | Color4;

const textureKinds = ["TextureBlock", "ImageSourceBlock"];

/** What goes into a record as it stands. */
const plainFields = ["name", "type", "source", "option", "min", "max", "comments", "visibleInInspector", "groupInInspector"] as const;

export class NodeMaterialBlock {
	id = NextUniqueId();
	name: string;
	/** Of input blocks: one of `NodeMaterialBlockConnectionPointTypes`. */
	type: number = NodeMaterialBlockConnectionPointTypes.Float;
	/** Of input blocks: what gives the value in place of `value`; see `sources`. */
	source: string | null = null;
	value: BlockValue = 0;
	texture: BaseTexture | null = null;
	/** The block's choice among several, such as a function. */
	option = "";
	min: number | undefined = undefined;
	max: number | undefined = undefined;
	comments = "";
	visibleInInspector = false;
	groupInInspector = "";
	/** Input → the output that is connected to it. */
	readonly connections = new Map<string, { block: NodeMaterialBlock; output: string }>();
	private readonly _className: string;

	constructor(className: string, name = className) {
		if (!(blockKinds[className] ?? ownKinds[className])) {
			throw new Error(`there is no block of the kind "${className}"`);
		}
		this._className = className;
		this.name = name;
	}

	getClassName(): string {
		return this._className;
	}

	get customType(): string {
		return `KORVALE.${this._className}`;
	}

	get kind(): Pick<BlockKind, "inputs" | "outputs"> {
		return blockKinds[this._className] ?? ownKinds[this._className]!; // tested when it was made
	}

	get isInput(): boolean {
		return this._className === "InputBlock";
	}

	get isTexture(): boolean {
		return textureKinds.includes(this._className);
	}

	connect(input: string, block: NodeMaterialBlock, output = block.kind.outputs[0] ?? ""): this {
		if (!this.kind.inputs.includes(input) || !block.kind.outputs.includes(output)) {
			throw new Error(`"${output}" of the block "${block.name}" can't be connected to "${input}" of "${this.name}"`);
		}
		this.connections.set(input, { block, output });
		return this;
	}

	serialize(): PlainRecord {
		const record: PlainRecord = { customType: this.customType, id: this.id };
		for (const name of plainFields) {
			record[name] = this[name];
		}
		record.inputs = [...this.connections].map(([name, { block, output }]) => ({ name, blockId: block.id, output }));
		if (this.isInput && this.source === null) {
			record.value = typeof this.value === "number" ? this.value : this.value.asArray();
		}
		if (this.isTexture) {
			record.texture = this.texture?.serialize() ?? null;
		}
		return record;
	}

	/** Without its connections: the other blocks may not be there yet. */
	static Parse(record: PlainRecord, scene: Scene, rootUrl: string): NodeMaterialBlock {
		const block = new NodeMaterialBlock(String(record.customType).replace(/^KORVALE\./, ""));
		Object.assign(block, Object.fromEntries(plainFields.filter((name) => record[name] !== undefined).map((name) => [name, record[name]])));
		block.id = record.id ?? block.id;
		if (record.value !== undefined) {
			block.value = Array.isArray(record.value) ? (vectors[block.type]?.FromArray(record.value) ?? 0) : Number(record.value);
		}
		if (block.isTexture && record.texture) {
			block.texture = Texture.Parse(record.texture, scene, rootUrl);
		}
		return block;
	}
}
