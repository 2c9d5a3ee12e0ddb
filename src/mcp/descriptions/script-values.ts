import type { ToolTable } from "./tool-table.ts";

export const scriptValuesTools = {} satisfies ToolTable;
