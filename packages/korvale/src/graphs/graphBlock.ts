import { Color3, Color4 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import { Vector2 } from "../maths/vector2.ts";
import { Vector3 } from "../maths/vector3.ts";
import { Vector4 } from "../maths/vector4.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import { WarnOnce } from "../misc/warnOnce.ts";

/** Files keep the numbers. */
export const BlockValueTypes = {
	Float: 1,
	Int: 2,
	Vector2: 3,
	Vector3: 4,
	Vector4: 5,
	Color3: 6,
	Color4: 7,
	Matrix: 8,
} as const;

export type BlockValue = number | Vector2 | Vector3 | Vector4 | Color3 | Color4 | Matrix;

const vectors: Record<number, { FromArray(array: number[]): BlockValue }> = {
	[BlockValueTypes.Vector2]: Vector2,
	[BlockValueTypes.Vector3]: Vector3,
	[BlockValueTypes.Vector4]: Vector4,
	[BlockValueTypes.Color3]: Color3,
	[BlockValueTypes.Color4]: Color4,
	[BlockValueTypes.Matrix]: Matrix,
};

/** Always one of the block's type: fields and shaders rely on it. */
function readValue(type: number, stored: unknown): BlockValue {
	const vector = vectors[type];
	if (!vector) {
		return Number(stored) || 0;
	}
	return Array.isArray(stored)
		? vector.FromArray(stored)
		: type === BlockValueTypes.Matrix
			? Matrix.Identity()
			: vector.FromArray([0, 0, 0, 0]);
}

/** What can be connected to a kind of block. */
export interface BlockPlugs<Type extends string = string> {
	readonly inputs: readonly string[];
	readonly outputs: readonly string[];
	/** By the names of inputs and outputs: what may be connected. */
	readonly types: Readonly<Record<string, readonly Type[]>>;
	/** By the names of inputs: what their numbers mean, where the name doesn't tell. */
	readonly hints?: Readonly<Record<string, string>>;
}

export interface BlockOutput<B> {
	block: B;
	output: string;
}

/** A graph that can't be built, with the block at which that shows. */
export class GraphError extends Error {
	constructor(
		message: string,
		readonly block: GraphBlock | null = null,
	) {
		super(message);
	}
}

/** A graph that can be built, but of which not everything may show. */
export class GraphRisk extends GraphError {}

/** A block of a graph: of a material, or of a set of particle systems. Its kind says what can be connected to it. */
export abstract class GraphBlock {
	id = NextUniqueId();
	name: string;
	/** Of input blocks: one of `BlockValueTypes`. */
	type: number = BlockValueTypes.Float;
	value: BlockValue = 0;
	min: number | undefined = undefined;
	max: number | undefined = undefined;
	comments = "";
	/** Input → the output that is connected to it. */
	readonly connections = new Map<string, BlockOutput<this>>();
	protected readonly _className: string;
	/** What the file says and this version doesn't know: a later one wrote it. */
	private _unread: PlainRecord = {};

	constructor(className: string, name: string) {
		this._className = className;
		this.name = name;
	}

	abstract get kind(): BlockPlugs;
	/** The block gives `value`. */
	abstract get hasValue(): boolean;
	/** Names of the fields that go into its record as they stand. */
	protected abstract get _plainFields(): readonly string[];

	getClassName(): string {
		return this._className;
	}

	get customType(): string {
		return `KORVALE.${this._className}`;
	}

	get isInput(): boolean {
		return this._className === "InputBlock";
	}

	/** What comes out there. */
	getOutputTypes(output: string): readonly string[] {
		return this.kind.types[output] ?? [];
	}

	connect(input: string, block: this, output = block.kind.outputs[0] ?? ""): this {
		if (!this.kind.inputs.includes(input) || !block.kind.outputs.includes(output)) {
			throw new GraphError(`"${output}" of the block "${block.name}" can't be connected to "${input}" of "${this.name}"`, this);
		}
		const taken = this.kind.types[input] ?? [];
		if (!block.getOutputTypes(output).some((type) => taken.includes(type))) {
			throw new GraphError(`"${input}" of the block "${this.name}" doesn't take what "${block.name}" gives`, this);
		}
		this.connections.set(input, { block, output });
		return this;
	}

	serialize(): PlainRecord {
		const record: PlainRecord = { customType: this.customType, id: this.id };
		for (const name of this._plainFields) {
			record[name] = (this as PlainRecord)[name];
		}
		record.inputs = [...this.connections].map(([name, { block, output }]) => ({ name, blockId: block.id, output }));
		if (this.hasValue) {
			record.value = typeof this.value === "number" ? this.value : this.value.asArray();
		}
		return { ...record, ...this._unread };
	}

	/** All but the connections: the other blocks may not be there yet. */
	protected _readRecord(record: PlainRecord): void {
		this.id = record.id ?? this.id;
		for (const name of this._plainFields) {
			if (record[name] !== undefined) {
				(this as PlainRecord)[name] = record[name];
			}
		}
		this.value = readValue(this.type, record.value);
		const known = this.serialize();
		this._unread = Object.fromEntries(Object.entries(record).filter(([name]) => name !== "value" && !Object.hasOwn(known, name)));
	}
}

/** The name of a block's class, as its record says it. */
export const classNameOfBlock = ({ customType }: PlainRecord): string => String(customType).replace(/^KORVALE\./, "");

/**
 * The blocks of a graph's record with their connections. Fails where they don't fit together. Wires from blocks that are gone are left
 * out: one person may have connected a block that another has removed.
 */
export function readBlocks<B extends GraphBlock>(record: PlainRecord, read: (block: PlainRecord) => B): B[] {
	const records: PlainRecord[] = record.blocks ?? [];
	const blocks = records.map(read);
	const byId = new Map(blocks.map((block) => [block.id, block]));
	const lost: string[] = [];
	for (const [index, { inputs }] of records.entries()) {
		for (const { name, blockId, output } of (inputs ?? []) as PlainRecord[]) {
			const from = byId.get(blockId);
			if (from) {
				blocks[index]!.connect(name, from, output);
			} else {
				lost.push(`"${name}" of "${blocks[index]!.name}"`);
			}
		}
	}
	if (lost.length > 0) {
		WarnOnce(`The graph "${record.name}" lacks blocks that it was connected to, as after a merge. Connect these anew: ${lost.join(", ")}.`);
	}
	refuseCycles(blocks);
	return blocks;
}

export function refuseCycles(blocks: readonly GraphBlock[]): void {
	const done = new Set<GraphBlock>();
	const visit = (block: GraphBlock, above: ReadonlySet<GraphBlock>) => {
		if (above.has(block)) {
			throw new GraphError(`the block "${block.name}" depends on itself`, block);
		}
		if (!done.has(block)) {
			for (const { block: from } of block.connections.values()) {
				visit(from, new Set([...above, block]));
			}
			done.add(block);
		}
	};
	for (const block of blocks) {
		visit(block, new Set());
	}
}
