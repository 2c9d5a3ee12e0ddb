import type { ToolTable } from "./tool-table.ts";

export const animationsTools = {} satisfies ToolTable;
