/*
 * Describes how agents list, make and change materials, and light the scene by a panorama. Ids tie
 * the tools together: `list_materials` gives the id that the changing tools require. The kinds on
 * offer are taken from `materialTypesCatalog` as the module loads, so a new kind reaches the enum
 * by itself. The catalog is thereby loaded wherever the descriptions are, and has to stay free of
 * page code as they do.
 */
import { materialTypesCatalog } from "../material-types.ts";
import { choice, flag, record, type ToolTable, text } from "./tool-table.ts";

/**
 * Put into two tools by shorthand, so the name of this constant is also the name of the argument
 * that agents send.
 */
const materialId = text("Id of the material, from list_materials.");

/**
 * Colours go through `properties`, textures through `channel` and a path, because a texture has to
 * be made from a file first.
 */
export const materialsTools = {
	list_materials: { description: "Lists the materials of the scene: id, name, class.", arguments: {} },
	list_material_types: {
		description: "Lists the kinds of materials that can be created, what each is for, and the properties worth setting.",
		arguments: {},
	},
	create_material: {
		description:
			'Makes a material in the scene, and its file in the project. Put it on a mesh with set_mesh_material. Games only have what some mesh wears: a script that changes materials names the others by fields, with @visibleAsAsset("material").',
		arguments: {
			type: choice(
				materialTypesCatalog.map(({ type }) => type),
				"See list_material_types.",
			),
			name: text("Default: the name of the kind."),
			folder: text('Folder of the file, in the project. Default: "assets".'),
		},
		required: ["type"],
	},
	set_material_properties: {
		description: "Sets properties of a material. Textures are set with assign_texture_to_material.",
		arguments: {
			materialId,
			properties: record(
				'Dotted path → value, such as { "albedoColor": [1, 0, 0], "metallic": 0 }. Names that are new to the material change nothing, and are answered as `unknownProperties`.',
			),
		},
		required: ["materialId"],
	},
	assign_texture_to_material: {
		description: "Gives a material a texture of the project.",
		arguments: {
			materialId,
			texturePath: text("Path of the image in the project."),
			channel: text("The property that takes it, such as albedoTexture, bumpTexture, diffuseTexture."),
		},
		required: ["materialId", "texturePath", "channel"],
	},
	set_environment_texture: {
		description: "Lights the scene by a panorama, which shiny things also mirror.",
		arguments: {
			texturePath: text("Path of a .env or .hdr file in the project."),
			createSkybox: flag("Also show it as the background. Default: false."),
		},
		required: ["texturePath"],
	},
} satisfies ToolTable;
