import type { ToolTable } from "./tool-table.ts";

export const decalsTools = {} satisfies ToolTable;
