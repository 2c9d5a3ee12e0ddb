import type { ToolTable } from "./tool-table.ts";

export const playTools = {} satisfies ToolTable;
