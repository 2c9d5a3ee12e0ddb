/*
 * Describes the one tool that fills in what an attached script shows in the inspector, found by
 * node, script path and key.
 */
import { nodeArguments, type ToolTable, text } from "./tool-table.ts";

/**
 * `value` has `anyOf` in place of a single `type`: four plain types and a list of numbers. `as
 * const` keeps their names literal, as `ToolArgument` demands.
 */
export const scriptValuesTools = {
	set_script_exported_value: {
		description:
			'Sets a property that an attached script shows in the inspector. By its type, `value` is a number, a boolean, a text, a list for vectors and colours (or "#ff8000"), a key such as "w", the name of an object of the scene, or the path of a file of the project. "null" clears objects, files and textures.',
		arguments: {
			...nodeArguments,
			path: text('Path of the attached script in the project, such as "src/door.ts".'),
			key: text("Name of the property in the script's class, or its label."),
			value: {
				anyOf: [
					...(["string", "number", "boolean", "object"] as const).map((type) => ({ type })),
					{ type: "array", items: { type: "number" } },
				],
				description: "The new value.",
			},
		},
		required: ["path", "key", "value"],
	},
} satisfies ToolTable;
