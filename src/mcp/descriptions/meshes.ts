import type { ToolTable } from "./tool-table.ts";

export const meshesTools = {} satisfies ToolTable;
