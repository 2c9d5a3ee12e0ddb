import type { PlainRecord, Scene } from "korvale";
import type { Editor } from "../editor/main.tsx";
import type { ToolTable } from "./descriptions/tool-table.ts";

/**
 * What a tool does. `scene` is the edited one, also while a game runs; `data` are the arguments, not yet checked. The agent reads
 * the messages of thrown errors.
 */
export type MCPToolHandler = (scene: Scene, data: PlainRecord, options: MCPToolOptions) => unknown;

export interface MCPToolOptions {
	editor: Editor;
	/** Aborts when the user or the agent cancels the request. Only tools that do many things in a row check it. */
	signal?: AbortSignal;
	/** The same for all calls of a batch: one undo brings back what they delete. */
	batch?: object;
}

/** One handler for each tool of a table. */
export type HandlersOf<T extends ToolTable> = Readonly<Record<keyof T & string, MCPToolHandler>>;
