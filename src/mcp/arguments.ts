import { tools } from "./descriptions/index.ts";
import type { MCPToolHandler } from "./handler.ts";

const kinds: Readonly<Record<string, string>> = { number: "a number", boolean: "true or false" };

/**
 * A text in place of a number would darken the scene or silence a sound, and be saved. All other kinds of values are read by
 * the tools themselves, which know more forms of them.
 */
export function withCheckedArguments(name: string, handler: MCPToolHandler): MCPToolHandler {
	const plain = Object.entries(tools[name]!.arguments).filter(([, { type = "" }]) => type in kinds);
	return (scene, data, options) => {
		for (const [argument, { type }] of plain) {
			const value = data[argument] ?? null;
			if (value !== null && typeof value !== type) {
				throw new Error(`"${argument}" must be ${kinds[type!]}.`);
			}
		}
		return handler(scene, data, options);
	};
}
