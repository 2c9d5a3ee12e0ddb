/*
 * Describes the tools that find, preview, place, import and reload the files of a project, and
 * says which file extensions make up each kind of asset. The kinds serve twice: as a table for
 * other code and as the choices that `list_assets` offers.
 */
import { choice, flag, parentArguments, type ToolTable, text, vector } from "./tool-table.ts";

/**
 * Extensions are in lower case and without the dot. Each stands under one kind only, so an
 * extension tells the kind: "hdr" is a cube texture and not a texture.
 */
export const assetTypes = {
	texture: ["png", "jpg", "jpeg", "bmp", "webp"],
	"cube-texture": ["env", "hdr"],
	mesh: ["korvale", "glb", "gltf", "fbx", "obj", "stl"],
	sound: ["mp3", "ogg", "wav"],
	material: ["material"],
	particle: ["npss"],
	json: ["json"],
	navmesh: ["navmesh"],
};

/**
 * The choices of `type` are taken from the keys above, so a new kind is offered to agents without
 * a change here. Paths are within the project, except for `sourcePath`, which is absolute.
 */
export const assetsTools = {
	list_assets: {
		description: "Lists the project's assets: images, models, sounds, materials and others.",
		arguments: {
			type: choice(Object.keys(assetTypes), "Only this kind. Default: all."),
			folder: text('Where to look, in the project. Default: "assets".'),
		},
	},
	get_asset_preview: {
		description: "Shows the thumbnail of an asset, if there is one.",
		arguments: { path: text("Path of the asset in the project.") },
		required: ["path"],
	},
	instantiate_mesh_asset: {
		description:
			"Brings a model of the project into the scene. When the file changes later, the model follows. `missing` names the files that it lacks, such as textures.",
		arguments: {
			path: text("Path of the model in the project."),
			name: text("Default: the name of the file."),
			position: vector("In centimetres. Default: where the file has it."),
			...parentArguments,
		},
		required: ["path"],
	},
	import_asset: {
		description:
			"Copies a file from anywhere on this computer into the project's assets, a .gltf, .glb or .obj with the files that it needs from its folder. `missing` names those that weren't there. The user is asked once for each folder outside the project.",
		arguments: {
			sourcePath: text("Absolute path of the file."),
			folder: text('Folder within "assets". Default: "assets" itself.'),
			name: text("Another name for the copy."),
			overwrite: flag("Replace a file of that name, and show the new one in the scene. Default: false, which finds a free name."),
		},
		required: ["sourcePath"],
	},
	reload_asset: {
		description: "Shows in the scene what has changed in an asset's file.",
		arguments: { path: text("Path of the asset in the project.") },
		required: ["path"],
	},
} satisfies ToolTable;
