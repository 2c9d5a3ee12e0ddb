import type { PlainRecord, Scene } from "korvale";
import type { Editor } from "../editor/main.tsx";
import type { ToolTable } from "./descriptions/tool-table.ts";

/**
 * Does what an agent asks. `scene` is the edited one, also while a game runs; `data` are the arguments, unchecked. What it
 * throws, the agent reads.
 */
export type MCPToolHandler = (scene: Scene, data: PlainRecord, options: { editor: Editor }) => unknown;

/** One for each tool of a table. */
export type HandlersOf<T extends ToolTable> = Readonly<Record<keyof T & string, MCPToolHandler>>;
