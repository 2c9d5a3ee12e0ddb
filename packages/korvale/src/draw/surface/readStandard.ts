import type { StandardMaterial } from "../../materials/index.ts";
import type { Color3 } from "../../maths/color.ts";
import { writeRow } from "../parameters.ts";
import { surfaceRows } from "./surfaceRows.ts";
import type { SurfaceShape } from "./surfaceShape.ts";

/** From what a screen shows to an amount of light. */
export function toLight(value: number): number {
	return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
}

const at = {
	color: surfaceRows.at("color"),
	emissive: surfaceRows.at("emissive"),
	ambient: surfaceRows.at("ambient"),
	surface: surfaceRows.at("surface"),
	specular: surfaceRows.at("specular"),
};

function writeColor(values: Float32Array, place: number, color: Color3, strength: number, last: number): void {
	writeRow(values, place, toLight(color.r) * strength, toLight(color.g) * strength, toLight(color.b) * strength, last);
}

/** The colours of a standard material are those that the screen shows in full light. */
export function readStandard(material: StandardMaterial, shape: SurfaceShape, values: Float32Array): void {
	shape.set("lit", !material.disableLighting);
	writeColor(values, at.color, material.diffuseColor, 1, material.alpha);
	writeColor(values, at.emissive, material.emissiveColor, material.emissiveIntensity, material.alphaCutOff);
	writeColor(values, at.ambient, material.ambientColor, 1, material.ambientTextureStrength);
	writeRow(values, at.surface, 0, 1, 1, material.specularPower);
	writeColor(values, at.specular, material.specularColor, material.specularIntensity, 1);
}
