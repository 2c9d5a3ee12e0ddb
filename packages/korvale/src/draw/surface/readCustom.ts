/*
 * Fills the reader from a material with a custom shader: switches and fixed lighting rows first,
 * then the shader's own values, then its textures. The layout tells which row and place each value
 * has. For every row, readCustom resets one shared array, lets spread write the row's values into
 * it and passes the four numbers on.
 */
import type { CustomMaterial } from "../../materials/index.ts";
import { Color3 } from "../../maths/color.ts";
import { Matrix } from "../../maths/matrix.ts";
import type { BaseTexture } from "../../textures/index.ts";
import { readProcessing } from "./readCommon.ts";
import { layoutOf, sizes, type UniformSlot } from "./shaderLayout.ts";
import { colorToLinear, type SurfaceReader } from "./surfaceReader.ts";

const numbers: number[] = [];

/** Writes a value as its numbers. */
function spread(value: unknown, { kind, at, from }: UniformSlot): void {
	// A single number or boolean fills one place and is stored as it is, without conversion to
	// linear light.
	if (typeof value === "number" || typeof value === "boolean") {
		numbers[at] = Number(value);
		return;
	}
	const list = Array.isArray(value) ? value : value instanceof Matrix ? value.m : null;
	const { x, y, z, w, r, g, b, a } = (value ?? {}) as Record<string, number | undefined>; // vectors and colours, told by their parts
	// A value with a red part counts as a colour and gets an alpha of 1 if it has none. Other
	// missing parts, and a null value, become 0 below.
	const parts = list ?? (r === undefined ? [x, y, z, w] : [r, g, b, a ?? 1]);
	for (let index = 0; index < sizes[kind]; index++) {
		// With a start of 4 and a size of 4, parts 4 to 7 of a list are written.
		const part = parts[from + index] ?? 0;
		// Alpha, at index 3, isn't light and stays unconverted.
		numbers[at + index] = (kind === "color" || kind === "color4") && index < 3 ? colorToLinear(part) : part;
	}
}

const black = new Color3(0, 0, 0);
const white = new Color3(1, 1, 1);

/** Takes over the present values of a material with a custom shader. */
export function readCustom(material: CustomMaterial, reader: SurfaceReader): void {
	const { customShader, isLit } = material;
	const isPhysical = customShader.isPhysical === true;
	const layout = layoutOf(customShader);
	const { variant, state } = reader;
	state.customShader = customShader;
	if (material.imageProcessingConfiguration) {
		readProcessing(material.imageProcessingConfiguration, reader);
	}
	variant.set("lit", isLit);
	variant.set("physical", isPhysical);
	variant.set("physicalFalloff", isPhysical);
	variant.set("alphaTest", material.transparencyMode === 1 || material.transparencyMode === 3);
	reader.writeGlow(black, 0, 0.4, false);
	variant.set("glowing", customShader.glows === true);
	if (isLit) {
		reader.writeColor("specular", isPhysical ? white : material.highlights, 1, 1, true);
		reader.write("surface", 0, 1, 1, 64);
		reader.write("lighting", 1, 1, 1, 0);
		reader.writeColor("ambient", black, 1, 1, false);
	}
	if (customShader.usesEnvironment || isPhysical) {
		reader.reflection(reader.look.environment, white, reader.look.environmentStrength, false, false);
	}
	for (const row of layout.rows) {
		numbers.length = 0;
		// Places that no value fills must be 0, not leftovers from the previous row.
		numbers.push(0, 0, 0, 0);
		for (const value of layout.values.values()) {
			// Several values can share a row, each writing from its own place, so the row is
			// written only after all of them are spread.
			if (value.row === row) {
				spread(material.getUniform(value.property), value);
			}
		}
		reader.write(row, numbers[0]!, numbers[1]!, numbers[2]!, numbers[3]!);
	}
	for (const [name, slot] of layout.slots) {
		reader.customTexture(slot, (material.getUniform(name) ?? null) as BaseTexture | null, customShader.textures[name]!); // listed as a texture
	}
}
