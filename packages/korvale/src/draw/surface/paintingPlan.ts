// Gives the values and pictures of a painting their places among those of all surfaces, and keeps them up to date there.

import type { PaintedMaterial } from "../../materials/index.ts";
import { Color3 } from "../../maths/color.ts";
import { Matrix } from "../../maths/matrix.ts";
import type { BaseTexture } from "../../textures/index.ts";
import type { Painting, PaintValueKind } from "./painting.ts";
import { readProcessing } from "./readCommon.ts";
import { type Slot, slots } from "./slots.ts";
import { type SurfaceReader, toLight } from "./surfaceReader.ts";
import { type SurfaceRow, surfaceRows } from "./surfaceRows.ts";

type PlainKind = Exclude<PaintValueKind, "matrix">;

/** How many numbers a value has. */
export const sizes = { number: 1, vector2: 2, vector3: 3, vector4: 4, color: 3, color4: 4 } as const;

/** Where a value, or a column of a matrix, stands in the table. */
interface PlacedValue {
	row: SurfaceRow;
	at: number;
	kind: PlainKind;
	property: string;
	/** The first of the property's numbers. */
	from: number;
}

/** Where the values of a painting stand in the table of surfaces. */
export interface Plan {
	readonly id: number;
	readonly values: Map<string, PlacedValue>;
	readonly rows: SurfaceRow[];
	readonly slots: Map<string, Slot>;
	/** Names of the pictures that hold bumps. */
	readonly bumps: ReadonlySet<string>;
}

const plans = new WeakMap<Painting, Plan>();
let nextId = 1;

/** Those that lamps, fog and surroundings read on every surface. */
const taken = new Set<SurfaceRow>([
	"color",
	"emissive",
	"ambient",
	"surface",
	"specular",
	"reflection",
	"turn",
	"lighting",
	"processing",
	"edges",
]);

export const nameOfColumn = (matrix: string, column: number) => `${matrix}, column ${column}`;

/** What has to be placed: a matrix is too large for a row. */
const listValues = ({ values }: Painting): [name: string, Pick<PlacedValue, "kind" | "property" | "from">][] =>
	Object.entries(values).flatMap(([property, kind]) =>
		kind === "matrix"
			? [0, 1, 2, 3].map((column) => [nameOfColumn(property, column), { kind: "vector4", property, from: column * 4 }])
			: [[property, { kind, property, from: 0 }]],
	);

export function planOf(painting: Painting): Plan {
	let plan = plans.get(painting);
	if (!plan) {
		plan = makePlan(painting);
		plans.set(painting, plan);
	}
	return plan;
}

function makePlan(painting: Painting): Plan {
	const textures = Object.keys(painting.textures);
	if (textures.length > slots.length) {
		throw new Error(`A surface can't have more than ${slots.length} pictures; this one wants ${textures.length}.`);
	}
	const slotOf = new Map(textures.map((name, index) => [name, slots[index]!]));
	const placed = new Set<SurfaceRow>([...slotOf.values()].flatMap((slot) => [`${slot}U`, `${slot}V`] as const));
	const free = surfaceRows.names.filter((row) => !taken.has(row) && !placed.has(row));
	const values: Plan["values"] = new Map();
	const rows: { row: SurfaceRow; used: number }[] = [];
	// The largest first, so that small ones fill the gaps.
	for (const [name, value] of listValues(painting).sort(([, a], [, b]) => sizes[b.kind] - sizes[a.kind])) {
		const size = sizes[value.kind];
		let place = rows.find(({ used }) => used + size <= 4);
		if (!place) {
			const row = free[rows.length];
			if (!row) {
				throw new Error("A surface can't have so many values.");
			}
			place = { row, used: 0 };
			rows.push(place);
		}
		values.set(name, { ...value, row: place.row, at: place.used });
		place.used += size;
	}
	const bumps = new Set(textures.filter((name) => painting.textures[name] === "bumps"));
	return { id: nextId++, values, rows: rows.map(({ row }) => row), slots: slotOf, bumps };
}

/** Equal for materials that can share a compiled shader. */
export const paintingKey = (painting: Painting): string => `painted ${planOf(painting).id}`;

const numbers: number[] = [];

/** Writes a value as its numbers. */
function spread(value: unknown, { kind, at, from }: PlacedValue): void {
	if (typeof value === "number" || typeof value === "boolean") {
		numbers[at] = Number(value);
		return;
	}
	const list = Array.isArray(value) ? value : value instanceof Matrix ? value.m : null;
	const { x, y, z, w, r, g, b, a } = (value ?? {}) as Record<string, number | undefined>; // vectors and colours, told by their parts
	const parts = list ?? (r === undefined ? [x, y, z, w] : [r, g, b, a ?? 1]);
	for (let index = 0; index < sizes[kind]; index++) {
		const part = parts[from + index] ?? 0;
		numbers[at + index] = (kind === "color" || kind === "color4") && index < 3 ? toLight(part) : part;
	}
}

const black = new Color3(0, 0, 0);
const white = new Color3(1, 1, 1);

/** Takes over the present values of a material with a painting. */
export function readPainted(material: PaintedMaterial, reader: SurfaceReader): void {
	const { painting, isLit } = material;
	const isPhysical = painting.isPhysical === true;
	const plan = planOf(painting);
	const { shape, form } = reader;
	form.painting = painting;
	if (material.imageProcessingConfiguration) {
		readProcessing(material.imageProcessingConfiguration, reader);
	}
	shape.set("lit", isLit);
	shape.set("physical", isPhysical);
	shape.set("physicalFalloff", isPhysical);
	shape.set("alphaTest", material.transparencyMode === 1 || material.transparencyMode === 3);
	reader.writeGlow(black, 0, 0.4, false);
	if (isLit) {
		reader.writeColor("specular", isPhysical ? white : material.highlights, 1, 1, true);
		reader.write("surface", 0, 1, 1, 64);
		reader.write("lighting", 1, 1, 1, 0);
		reader.writeColor("ambient", black, 1, 1, false);
	}
	if (painting.seesSurroundings || isPhysical) {
		reader.reflection(reader.look.environment, white, reader.look.environmentStrength, false);
	}
	for (const row of plan.rows) {
		numbers.length = 0;
		numbers.push(0, 0, 0, 0);
		for (const value of plan.values.values()) {
			if (value.row === row) {
				spread(material.getPaintValue(value.property), value);
			}
		}
		reader.write(row, numbers[0]!, numbers[1]!, numbers[2]!, numbers[3]!);
	}
	for (const [name, slot] of plan.slots) {
		reader.ownPicture(slot, (material.getPaintValue(name) ?? null) as BaseTexture | null, painting.textures[name]!); // listed as a picture
	}
}
