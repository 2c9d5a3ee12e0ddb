// Gives the uniforms and textures of a custom shader their rows and slots among those of all surfaces.

import type { CustomShader, ShaderUniformType } from "./customShader.ts";
import { type Slot, slots } from "./slots.ts";
import { type SurfaceRow, surfaceRowNames } from "./surfaceRowNames.ts";

type PlainKind = Exclude<ShaderUniformType, "matrix">;

/** How many numbers a value has. */
export const sizes = { number: 1, vector2: 2, vector3: 3, vector4: 4, color: 3, color4: 4 } as const;

/** The row and offset of a value, or of a matrix's column, in the table of surfaces. */
export interface UniformSlot {
	row: SurfaceRow;
	at: number;
	kind: PlainKind;
	property: string;
	/** The first of the property's numbers. */
	from: number;
}

/** Where the uniforms and textures of a custom shader are. */
export interface ShaderLayout {
	readonly id: number;
	readonly values: Map<string, UniformSlot>;
	readonly rows: SurfaceRow[];
	readonly slots: Map<string, Slot>;
	/** Names of the textures that are normal maps. */
	readonly normalMaps: ReadonlySet<string>;
}

/** A custom shader wants more than a surface can have. `property` is the first that found no room. */
export class NoRoomError extends Error {
	constructor(
		message: string,
		readonly property: string,
	) {
		super(message);
	}
}

const layouts = new WeakMap<CustomShader, ShaderLayout>();
let nextId = 1;

/** Those that lighting, fog and reflections read on every surface. */
const taken = new Set<SurfaceRow>([
	"color",
	"emissive",
	"ambient",
	"surface",
	"specular",
	"reflection",
	"environmentRotation",
	"lighting",
	"processing",
	"edges",
]);

export const nameOfColumn = (matrix: string, column: number) => `${matrix}, column ${column}`;

/** The uniforms, by their parts: a matrix is too large for a row. */
const listValues = ({ values }: CustomShader): [name: string, Pick<UniformSlot, "kind" | "property" | "from">][] =>
	Object.entries(values).flatMap(([property, kind]) =>
		kind === "matrix"
			? [0, 1, 2, 3].map((column) => [nameOfColumn(property, column), { kind: "vector4", property, from: column * 4 }])
			: [[property, { kind, property, from: 0 }]],
	);

export function layoutOf(customShader: CustomShader): ShaderLayout {
	let layout = layouts.get(customShader);
	if (!layout) {
		layout = makeLayout(customShader);
		layouts.set(customShader, layout);
	}
	return layout;
}

function makeLayout(customShader: CustomShader): ShaderLayout {
	const textures = Object.keys(customShader.textures);
	if (textures.length > slots.length) {
		throw new NoRoomError(
			`a surface can't have more than ${slots.length} textures, and this one needs ${textures.length}`,
			textures.at(-1)!,
		);
	}
	const slotOf = new Map(textures.map((name, index) => [name, slots[index]!]));
	const slotRows = new Set<SurfaceRow>([...slotOf.values()].flatMap((slot) => [`${slot}U`, `${slot}V`] as const));
	const free = surfaceRowNames.filter((row) => !taken.has(row) && !slotRows.has(row));
	const values: ShaderLayout["values"] = new Map();
	const rows: { row: SurfaceRow; used: number }[] = [];
	// The largest first, so that small ones fill the gaps.
	for (const [name, value] of listValues(customShader).sort(([, a], [, b]) => sizes[b.kind] - sizes[a.kind])) {
		const size = sizes[value.kind];
		let slot = rows.find(({ used }) => used + size <= 4);
		if (!slot) {
			const row = free[rows.length];
			if (!row) {
				throw new NoRoomError("a surface can't have so many values", value.property);
			}
			slot = { row, used: 0 };
			rows.push(slot);
		}
		values.set(name, { ...value, row: slot.row, at: slot.used });
		slot.used += size;
	}
	const normalMaps = new Set(textures.filter((name) => customShader.textures[name] === "normalMap"));
	return { id: nextId++, values, rows: rows.map(({ row }) => row), slots: slotOf, normalMaps };
}

/** Equal for materials that can share a compiled shader. */
export const customShaderKey = (customShader: CustomShader): string => `painted ${layoutOf(customShader).id}`;
