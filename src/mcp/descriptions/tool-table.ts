/*
 * What agents read of each tool: no page code here, the bridge loads it in a process of its own. The tools themselves stand in
 * tools/, under the same names.
 */
export interface ToolArgument {
	/** One of the two is required: some agents omit an argument that has no type. */
	type?: "string" | "number" | "boolean" | "object" | "array";
	anyOf?: readonly ToolArgument[];
	/** Including the unit and the default. */
	description?: string;
	enum?: readonly string[];
	items?: ToolArgument;
}

export interface ToolDescription {
	description: string;
	arguments: Readonly<Record<string, ToolArgument>>;
	/** A call without these arguments fails. */
	required?: readonly string[];
}

export type ToolTable = Readonly<Record<string, ToolDescription>>;

const numbers = (description: string): ToolArgument => ({ type: "array", items: { type: "number" }, description });
export const vector = (description: string): ToolArgument => numbers(`${description} [x, y, z]`);
export const color = (description: string): ToolArgument => numbers(`${description} [r, g, b], each from 0 to 1`);
export const text = (description: string): ToolArgument => ({ type: "string", description });
export const number = (description: string): ToolArgument => ({ type: "number", description });
export const flag = (description: string): ToolArgument => ({ type: "boolean", description });
export const record = (description: string): ToolArgument => ({ type: "object", description });
export const choice = (options: readonly string[], description: string): ToolArgument => ({ type: "string", enum: options, description });

/** How most tools refer to their node. */
export const nodeArguments = {
	nodeId: text("Id of the node. It is asked first."),
	nodeName: text("Name of the node. Of several the first counts."),
};

export const parentArguments = {
	parentId: text("Id of the parent."),
	parentName: text("Name of the parent. Without a parent the object stands at the scene's root."),
};
