/*
 * Describes the tools that lay a decal onto a mesh and change it later. Both share the texts for
 * size and normal, so that an agent reads the same rules in each.
 */
import { nodeArguments, number, type ToolTable, text, vector } from "./tool-table.ts";

/**
 * A function, because the fallback differs: a new decal has 100 for all three, while a change
 * fills in only a missing width or height.
 */
const size = (fallback: string) => vector(`Width, height and depth of the projected box, in centimetres. ${fallback}`);
const normal = vector("Which way the surface faces there, in the world. Without it the nearest face at the position is taken.");

/**
 * Only `position` is required to create one. Mesh and material can each be named in several ways,
 * and the texts say which counts first.
 */
export const decalsTools = {
	create_decal: {
		description: "Lays a texture onto the surface of a mesh: a poster, a stain, a sign. It follows that mesh.",
		arguments: {
			targetNodeId: text("Id of the mesh to lay it on. It is asked first."),
			targetNodeName: text("Name of the mesh to lay it on. Of several the first counts."),
			materialAssetPath: text('Path of a ".material" file in the project. It counts before the other two.'),
			materialId: text("Id of a material of the scene."),
			materialName: text("Name of a material of the scene."),
			position: vector("Its middle on the surface, in the world, in centimetres."),
			normal,
			size: size("Default: 100, 100, 100."),
			angle: number("Turns it about the normal, in radians. Default: 0."),
			name: text("Default: the name of the material."),
		},
		required: ["position"],
	},
	update_decal: {
		description: "Changes size, angle or place of a decal. What isn't named stays.",
		arguments: {
			...nodeArguments,
			position: vector("Its new middle on the surface, in the world, in centimetres."),
			normal,
			size: size("Without width or height: 100."),
			angle: number("Turns it about the normal, in radians."),
		},
	},
} satisfies ToolTable;
