import type { ToolTable } from "./tool-table.ts";

export const assetsTools = {} satisfies ToolTable;
