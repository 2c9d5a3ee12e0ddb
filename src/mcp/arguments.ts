import type { PlainRecord } from "korvale";
import { isRecord } from "../kinds/files/unread-values.ts";
import { tools } from "./descriptions/index.ts";
import type { ToolArgument } from "./descriptions/tool-table.ts";
import type { MCPToolHandler } from "./handler.ts";

/** Some agents pass lists and objects as text, and forget the quotes around a name. */
export function readArgument(value: unknown, type: ToolArgument["type"]): unknown {
	if (type === "string" && typeof value === "number") {
		return String(value);
	}
	if ((type === "object" || type === "array") && typeof value === "string") {
		try {
			return JSON.parse(value);
		} catch {
			return value; // the tool's own check says what it expects
		}
	}
	return value;
}

export function withReadArguments(name: string, handler: MCPToolHandler): MCPToolHandler {
	const described = Object.entries(tools[name]!.arguments);
	return (scene, data, options) => {
		const read: PlainRecord = { ...data };
		for (const [argument, { type }] of described) {
			if (Object.hasOwn(read, argument)) {
				read[argument] = readArgument(read[argument], type);
			}
		}
		return handler(scene, read, options);
	};
}

interface CheckedKind {
	words: string;
	fits(value: unknown): boolean;
}

const checkedKinds: Partial<Record<NonNullable<ToolArgument["type"]>, CheckedKind>> = {
	number: { words: "a number", fits: (value) => typeof value === "number" },
	boolean: { words: "true or false", fits: (value) => typeof value === "boolean" },
	object: { words: "a record of values", fits: isRecord },
};

const text: CheckedKind = { words: "a text", fits: (value) => typeof value === "string" };

/** These tools have their own answer to a name that is not a text. */
const readsName = (tool: string) => /_(animation|animation_group|agent_script)$|^import_asset$/.test(tool);

/**
 * A text in place of a number would darken the scene or silence a sound, and be saved. An object in place of a name would break
 * the panels that show it. Tools read all other types themselves, because they accept more forms of them.
 */
export function withCheckedArguments(name: string, handler: MCPToolHandler): MCPToolHandler {
	const checked = Object.entries(tools[name]!.arguments).flatMap(([argument, { type }]) => {
		const kind = argument === "name" && !readsName(name) ? text : type && checkedKinds[type];
		return kind ? [{ argument, kind }] : [];
	});
	return (scene, data, options) => {
		for (const { argument, kind } of checked) {
			const value = data[argument] ?? null;
			if (value !== null && !kind.fits(value)) {
				throw new Error(`"${argument}" must be ${kind.words}.`);
			}
		}
		return handler(scene, data, options);
	};
}
