import type { PBRMaterial } from "../../materials/index.ts";
import type { Color3 } from "../../maths/color.ts";
import { writeRow } from "../parameters.ts";
import { surfaceRows } from "./surfaceRows.ts";
import type { SurfaceShape } from "./surfaceShape.ts";

const at = {
	color: surfaceRows.at("color"),
	emissive: surfaceRows.at("emissive"),
	ambient: surfaceRows.at("ambient"),
	surface: surfaceRows.at("surface"),
	specular: surfaceRows.at("specular"),
};

function writeColor(values: Float32Array, place: number, color: Color3, strength: number, last: number): void {
	writeRow(values, place, color.r * strength, color.g * strength, color.b * strength, last);
}

export function readPbr(material: PBRMaterial, shape: SurfaceShape, values: Float32Array): void {
	const hasMetal = material.metallic !== null || material.roughness !== null;
	shape.set("physical", true);
	shape.set("lit", !material.unlit && !material.disableLighting);
	shape.set("physicalFalloff", material.usePhysicalLightFalloff);
	shape.set("specularWorkflow", !hasMetal);
	writeColor(values, at.color, material.albedoColor, material.baseWeight, material.alpha);
	writeColor(values, at.emissive, material.emissiveColor, material.emissiveIntensity, material.alphaCutOff);
	writeColor(values, at.ambient, material.ambientColor, 1, material.ambientTextureStrength);
	const roughness = hasMetal ? (material.roughness ?? 0) : 1 - material.microSurface;
	writeRow(values, at.surface, material.metallic ?? 0, roughness, material.metallicF0Factor, 1);
	writeColor(values, at.specular, hasMetal ? material.metallicReflectanceColor : material.reflectivityColor, 1, material.specularIntensity);
}
