/*
 * Describes the tools that make meshes, repeat or copy them, and set their material, visibility
 * and physics. Those that start from an existing mesh take it as `sourceNodeId` or
 * `sourceNodeName`, those that change one as `nodeId` or `nodeName`. Much of the text steers an
 * agent between near neighbours, such as instances and clones, and warns where the root of a model
 * behaves unlike a single mesh. The lists of shapes and motions are exported, and feed the enums
 * here as well.
 */
import { choice, flag, nodeArguments, number, parentArguments, type ToolTable, text, vector } from "./tool-table.ts";

/**
 * Used in this file alone and typed as plain strings, so a handler can't derive a union from it as
 * it can from the two lists below.
 */
const primitiveTypes = ["box", "sphere", "ground", "plane", "cylinder", "capsule", "torus", "torusknot", "skybox", "empty"];
/**
 * Without a shape in the call the mesh decides, so no entry of this list is marked as the default.
 */
export const shapeTypes = ["box", "sphere", "capsule", "cylinder", "mesh"] as const;
/**
 * The default, dynamic, is the second entry: the order carries no meaning, and only the
 * description tells which one counts.
 */
export const motionTypes = ["static", "dynamic", "animated"] as const;

/**
 * Keys of their own keep the mesh that is copied apart from the new object, which has `name` and,
 * for instances, a parent in the same call. Neither key is required, as one of them is enough.
 */
const sourceArguments = {
	sourceNodeId: text("Id of the mesh, or of the root of a model. It is asked first."),
	sourceNodeName: text("Its name. Of several the first counts."),
};

/**
 * `create_instance` spells out its parent instead of spreading `parentArguments`, since its
 * default differs: the parent of the mesh, not the scene's root. Its count follows the transforms:
 * three of them and no `count` make three instances, neither makes one. The limit counts parts, so
 * a model of 4 parts can be repeated 5000 times in one call (4 × 5000 = 20000).
 */
export const meshesTools = {
	create_primitive_mesh: {
		description:
			"Adds a mesh of a simple form with its origin in its middle, 100 centimetres wide and high. A cylinder is 25 wide, a capsule as round as a ball, a ground 1024 × 1024. Scale it with set_node_transform.",
		arguments: {
			type: choice(primitiveTypes, "skybox: a box of 100 metres, seen from inside. empty: without geometry."),
			name: text('Default: "New Box" and the like.'),
			position: vector("Place within its parent, in centimetres. Default: 0, 0, 0."),
			...parentArguments,
		},
		required: ["type"],
	},
	create_instance: {
		description:
			"Repeats a mesh at little cost. Its instances share geometry and material: for trees, stones, fences. Of a node without geometry, such as the root of most models, all that is below it is repeated, with its scripts. Meshes below a single one are left out, and named in the answer. Scripts of a single mesh don't come along, either: attach them to each instance, or use clone_mesh, which brings them and shares the geometry, too.",
		arguments: {
			...sourceArguments,
			count: number(
				"How many, at most 20000 in one call, of which each part of a model counts. Default: one for each of the transforms, at least one.",
			),
			transforms: {
				type: "array",
				items: {
					type: "object",
					description:
						"{ position, rotation, scaling }: lists of three numbers, in centimetres and radians, in place of those of the mesh. What is missing is as there. The root of a model has a scaling of its own, mostly 100: multiply that.",
				},
				description: "Where each instance stands, in their order.",
			},
			name: text("Several are numbered from 0."),
			parentId: text("Id of the parent."),
			parentName: text("Name of the parent. Default: the parent of the mesh."),
		},
	},
	clone_mesh: {
		description:
			"Copies a mesh where it stands, without its children, or a model by its root, with all of it. The copy can have a material of its own.",
		arguments: {
			...sourceArguments,
			name: text('Default: the name of the mesh with " (Clone)".'),
			cloneGeometry: flag("The copy gets its own geometry, so that one can be changed without the other. Default: false."),
		},
	},
	set_mesh_material: {
		description:
			"Gives a material of the scene to a mesh. For an instance, all that share its mesh wear it. The root of a model wears none: its error names the meshes below.",
		arguments: {
			...nodeArguments,
			materialId: text("Id of the material, as list_materials names it."),
			materialAssetPath: text('Path of a ".material" file in the project. It counts before the id.'),
		},
	},
	set_mesh_visibility: {
		description: "Shows or hides a mesh.",
		arguments: {
			...nodeArguments,
			isVisible: flag("The mesh alone."),
			isEnabled: flag("The mesh with all below it: so a model is hidden by its root."),
			visibility: number("From 0, see-through, to 1, solid."),
		},
	},
	set_mesh_physics: {
		description: "Gives a mesh a rigid body, changes it, or takes it away. It only moves while the scene plays.",
		arguments: {
			...nodeArguments,
			enabled: flag("False takes the body away. Default: true."),
			shapeType: choice(shapeTypes, "Default: what suits the mesh. A new shape has the usual friction again."),
			motionType: choice(motionTypes, "static: never moves. dynamic: falls and is pushed. animated: moved by scripts. Default: dynamic."),
			mass: number("In kilograms. Default: 1."),
			friction: number("From 0, as on ice, to 1. Default: 0.5."),
			restitution: number("0: comes to rest where it falls. 1: bounces back. Default: 0."),
		},
	},
	get_mesh_bounding_info: {
		description:
			"Measures a mesh in centimetres: its box in its own space, in the world, and, as `hierarchyWorld`, the box in the world around it and all below it. Of a model whose root is no mesh it answers only that one. To place things on and beside each other.",
		arguments: nodeArguments,
	},
} satisfies ToolTable;
