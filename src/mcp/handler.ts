import type { PlainRecord, Scene } from "korvale";
import type { Editor } from "../editor/main.tsx";
import type { ToolTable } from "./descriptions/tool-table.ts";

/**
 * Does what an agent asks. `scene` is the edited one, also while a game runs; `data` are the arguments, unchecked. What it
 * throws, the agent reads.
 */
export type MCPToolHandler = (scene: Scene, data: PlainRecord, options: MCPToolOptions) => unknown;

export interface MCPToolOptions {
	editor: Editor;
	/** Aborts when the user or the agent breaks the request off. Only what does many things, one after another, listens to it. */
	signal?: AbortSignal;
}

/** One for each tool of a table. */
export type HandlersOf<T extends ToolTable> = Readonly<Record<keyof T & string, MCPToolHandler>>;
