/*
 * Condenses what a mesh, its material and its geometry ask of the shader into one number, and
 * turns such a number back into the flags of a variant. Both directions rely on the order of
 * `traits`.
 */
import type { ShaderVariant, SurfaceFlag } from "../surface/shaderVariant.ts";
import type { GeometryCopy } from "./geometryCopy.ts";
import type { MaterialCopy } from "./materialCopy.ts";
import { asLines, type MeshLook } from "./meshLook.ts";

/** What a mesh adds to its material, as far as the shader must know. As a number, each has the bit of its index here. */
const traits = [
	"vertexColors",
	"flat",
	"blended",
	"overlay",
	"lines",
	"skinned",
	"manyBones",
	"morphed",
	"edges",
	"behindAll",
] as const satisfies SurfaceFlag[];

/**
 * "blended" has index 2 and "overlay" index 3, so a transparent mesh with an overlay has at least
 * 4 | 8 = 12.
 */
const bit = (trait: (typeof traits)[number]): number => 1 << traits.indexOf(trait);

export function traitsOf(
	{ shown, hasFlatShading, isTransparent, hasOverlay, hasMorphTargets, isSky, skeleton }: MeshLook,
	material: MaterialCopy,
	geometry: GeometryCopy,
): number {
	const isLines = asLines(shown!) !== null;
	// A skeleton alone isn't enough: without both attributes the mesh counts as unskinned, and
	// "manyBones" is then left out too.
	const isSkinned = skeleton !== null && geometry.has("bones") && geometry.has("boneWeights");
	return (
		(geometry.has("color") ? bit("vertexColors") : 0) |
		((hasFlatShading || !geometry.has("normal")) && !isLines ? bit("flat") : 0) |
		(material.isBlended || isTransparent ? bit("blended") : 0) |
		(hasOverlay ? bit("overlay") : 0) |
		(isLines ? bit("lines") : 0) |
		(isSkinned ? bit("skinned") : 0) |
		(isSkinned && geometry.has("bonesExtra") && geometry.has("boneWeightsExtra") ? bit("manyBones") : 0) |
		(hasMorphTargets ? bit("morphed") : 0) |
		(material.hasEdges ? bit("edges") : 0) |
		(isSky ? bit("behindAll") : 0)
	);
}

export function setTraits(variant: ShaderVariant, present: number): void {
	// Absent traits are written as false.
	for (const trait of traits) {
		variant.set(trait, (present & bit(trait)) !== 0);
	}
}
