import type { ToolTable } from "./tool-table.ts";

export const agentScriptsTools = {} satisfies ToolTable;
