import type { ToolTable } from "./tool-table.ts";

export const lightsAndCamerasTools = {} satisfies ToolTable;
