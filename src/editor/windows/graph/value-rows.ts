import { BlockValueTypes, Color3, Color4, type GraphBlock, Matrix, Vector2, Vector3, Vector4 } from "korvale";
import { on, type Row } from "../../fields/row-kinds.ts";
import type { Graph, NewBlock } from "./graph.ts";

const firstValues: Record<number, () => GraphBlock["value"]> = {
	[BlockValueTypes.Vector2]: () => new Vector2(0, 0),
	[BlockValueTypes.Vector3]: () => new Vector3(0, 0, 0),
	[BlockValueTypes.Vector4]: () => new Vector4(0, 0, 0, 0),
	[BlockValueTypes.Color3]: () => new Color3(1, 1, 1),
	[BlockValueTypes.Color4]: () => new Color4(1, 1, 1, 1),
	[BlockValueTypes.Matrix]: () => Matrix.Identity(),
};

/** The initial value of an input block of this type. */
const getFirstValue = (type: number): GraphBlock["value"] => firstValues[type]?.() ?? 0;

/** Input blocks by their titles. `make`: one of this kind of graph. */
export const listValues = <B extends GraphBlock>(types: Readonly<Record<string, number>>, make: () => B): NewBlock<B>[] =>
	Object.entries(types).map(([title, type]) => ({ title, make: () => Object.assign(make(), { type, value: getFirstValue(type) }) }));

/** The last value that a block has had for each of its types, restored when the type is changed back or by an undo. */
class TypedValue {
	private readonly _values = new Map<number, GraphBlock["value"]>();

	constructor(private readonly _block: GraphBlock) {}

	get type(): number {
		return this._block.type;
	}

	set type(type: number) {
		const block = this._block;
		this._values.set(block.type, block.value);
		block.type = type;
		block.value = this._values.get(type) ?? getFirstValue(type);
	}
}

const typedValues = new WeakMap<GraphBlock, TypedValue>();

function getTypedValue(block: GraphBlock): TypedValue {
	const typed = typedValues.get(block) ?? new TypedValue(block);
	typedValues.set(block, typed);
	return typed;
}

const typeNames = new Map(Object.entries(BlockValueTypes).map(([name, type]) => [type as number, name]));

/** What every block has. */
export const getCommonRows = <B extends GraphBlock>(): Row<B, null>[] => [
	{ kind: "text", label: "Name", property: "name" as keyof B & string },
	{ kind: "text", label: "Comments", property: "comments" as keyof B & string, multiline: true },
];

/** Type and value of an input block. `types`: those that this kind of graph knows. */
export function getValueRows<B extends GraphBlock>(graph: Graph<B>, block: B, types: readonly number[]): Row<B, null>[] {
	const follow = () => graph.onValueChanged.notify();
	const fitting = types.filter((type) => type === block.type || graph.allows(block, { type } as Partial<B>));
	const property = "value" as keyof B & string;
	const isNumber = (block: B) => typeof block.value === "number";
	const isInt = (block: B) => block.type === BlockValueTypes.Int;
	const isColor = ({ value }: B) => value instanceof Color3 || value instanceof Color4;
	const isVector = ({ value }: B) => value instanceof Vector2 || value instanceof Vector3 || value instanceof Vector4;
	return [
		on(
			(block: B) => (block.hasValue ? getTypedValue(block) : null),
			[{ kind: "list", label: "Type", property: "type", items: fitting.map((value) => ({ text: typeNames.get(value)!, value })) }],
		),
		{
			kind: "number",
			label: "Value",
			property,
			when: (block) => block.hasValue && isNumber(block),
			step: (block) => (isInt(block) ? 1 : 0.01),
			follow,
		},
		{ kind: "vector", label: "Value", property, when: (block) => block.hasValue && isVector(block), follow },
		{ kind: "color", label: "Value", property, when: (block) => block.hasValue && isColor(block), follow },
	];
}
