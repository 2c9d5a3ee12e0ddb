import type { ToolTable } from "./tool-table.ts";

export const materialsTools = {} satisfies ToolTable;
