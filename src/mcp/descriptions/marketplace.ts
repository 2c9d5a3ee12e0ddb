import type { ToolTable } from "./tool-table.ts";

export const marketplaceTools = {} satisfies ToolTable;
