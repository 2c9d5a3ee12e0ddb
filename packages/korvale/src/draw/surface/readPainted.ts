/*
 * Carries the present values of a material with a painting over to a surface reader. A plan made
 * from the painting gives each value a row and offset, and each picture a slot. `readPainted`
 * first writes the switches and the inputs of lighting, then fills one row after another: `spread`
 * puts the values of a row into a shared list of numbers, which goes to the reader once the row is
 * complete.
 */
import type { PaintedMaterial } from "../../materials/index.ts";
import { Color3 } from "../../maths/color.ts";
import { Matrix } from "../../maths/matrix.ts";
import type { BaseTexture } from "../../textures/index.ts";
import { type PlacedValue, planOf, sizes } from "./paintingPlan.ts";
import { readProcessing } from "./readCommon.ts";
import { type SurfaceReader, toLight } from "./surfaceReader.ts";

/**
 * Scratch space for all calls: its content holds for one row, from the reset to the write.
 */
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
	// Missing parts count as 0, so null gives zeros. With `from` 8 and a size of 4, numbers 8 to
	// 11 of a matrix are taken.
	for (let index = 0; index < sizes[kind]; index++) {
		const part = parts[from + index] ?? 0;
		// Alpha, at index 3, is a share and no light, so it isn't converted.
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
		// Places of the row that no value claims are written as 0.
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
