import type { scriptValuesTools } from "../descriptions/script-values.ts";
import type { HandlersOf } from "../handler.ts";

export const scriptValuesHandlers: HandlersOf<typeof scriptValuesTools> = {};
