/*
 * Describes how agents look around in the open scene and change its nodes and settings. The
 * hierarchy is the way in: it gives the ids that the other tools take as `nodeId`, and
 * `get_selected_nodes` gives those that the user means. There are two ways to change a node, by
 * the fixed arguments of `set_node_transform` or by dotted paths in `set_node_properties`. Saving
 * is left to the user.
 */
import { flag, nodeArguments, number, parentArguments, record, type ToolTable, text, vector } from "./tool-table.ts";

/**
 * Shared by the tools for scene settings and for node properties, which take the same form of
 * record. A path reaches into an object: "position.x" changes one coordinate and leaves y and z as
 * they are.
 */
const paths =
	'Dotted path of a property → its new value, such as { "position.x": 100 }. Colours and vectors are lists. Names that are new to the object mean nothing to the engine, and are answered as `unknownProperties`.';

/**
 * `set_node_parent` takes two pairs: `nodeArguments` name the child, `parentArguments` its new
 * parent. The parent isn't required, because leaving it out moves the node to the root. The
 * prefixes of the names matter to endpoints.test.ts: tools that begin with get, list, select or
 * focus count there as only looking, while others that take a `nodeId` must refuse a locked node,
 * apart from a short list of exceptions such as `rename_node`.
 */
export const sceneTools = {
	get_scene_hierarchy: {
		description: "Lists all nodes of the open scene as a tree: id, name, type, children. Begin with it.",
		arguments: {
			rootNodeName: text("Lists this node and what is below it. Default: the whole scene, also when no node has that name."),
			skip: number(
				"How many of the nodes at the top, or right below `rootNodeName`, to leave out, for the rest of a long list that lacks its middle. Default: 0.",
			),
		},
	},
	list_scenes: { description: "Lists the scenes of the project and says which one is open.", arguments: {} },
	get_active_scene: {
		description: "Tells the name and path of the open scene, and how many meshes, lights and materials it has.",
		arguments: {},
	},
	save_scene: {
		description: "Asks the user to save the project. Only when the user wants it: the user reviews your changes and decides.",
		arguments: {},
	},
	get_scene_settings: { description: "Reads colours, surroundings, fog and active camera of the scene.", arguments: {} },
	set_scene_settings: {
		description:
			"Sets properties of the scene, such as clearColor, ambientColor, fogMode (0 none, 1 exp, 2 exp2, 3 linear), fogColor, fogStart, fogEnd, fogDensity, environmentIntensity. No file keeps what the answer lists as `unsavedProperties`.",
		arguments: { properties: record(paths) },
	},
	get_node: { description: "Reads everything of one node: place, metadata, and what its kind has.", arguments: nodeArguments },
	set_node_transform: {
		description: "Moves, turns or scales a node, in centimetres and radians. The world is left-handed, with y up.",
		arguments: {
			...nodeArguments,
			position: vector("Place within its parent, in centimetres."),
			rotation: vector("Angles in radians."),
			scaling: vector("Factors, in place of those that it has: the root of a model mostly has 100."),
			direction: vector("Where a light shines."),
			target: vector("What a camera looks at, in centimetres."),
		},
	},
	set_node_properties: { description: "Sets any properties of a node.", arguments: { ...nodeArguments, properties: record(paths) } },
	set_node_parent: {
		description: "Puts a node under another one, or at the scene's root when no parent is named.",
		arguments: {
			...nodeArguments,
			...parentArguments,
			preserveWorldTransform: flag(
				"It stays where it is in the world. Default: true. Otherwise its local values stay, as those of lights and cameras always do.",
			),
		},
	},
	rename_node: {
		description: "Gives a node another name.",
		arguments: { ...nodeArguments, newName: text("The new name.") },
		required: ["newName"],
	},
	delete_node: {
		description:
			"Removes a node with all below it, and the instances of its meshes, wherever they stand: the answer tells how many, and which animation groups went along. The user can bring it back with Ctrl+Z.",
		arguments: nodeArguments,
	},
	select_node: {
		description: "Selects a node in the editor, so that the user sees which one you mean. Not while the scene plays.",
		arguments: nodeArguments,
	},
	get_selected_nodes: {
		description:
			'Lists what the user has selected: what they mean by "this". What is marked `comesAlong` hangs below another one of them, and moves, turns and goes with it: leave it out there.',
		arguments: {},
	},
} satisfies ToolTable;
