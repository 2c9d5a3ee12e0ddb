import type { scriptsTools } from "../descriptions/scripts.ts";
import type { HandlersOf } from "../handler.ts";

export const scriptsHandlers: HandlersOf<typeof scriptsTools> = {};
