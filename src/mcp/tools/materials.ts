import type { materialsTools } from "../descriptions/materials.ts";
import type { HandlersOf } from "../handler.ts";

export const materialsHandlers: HandlersOf<typeof materialsTools> = {};
