import type { ToolTable } from "./tool-table.ts";

export const scriptsTools = {} satisfies ToolTable;
