import type { ToolTable } from "./tool-table.ts";

export const particlesAndSoundsTools = {} satisfies ToolTable;
