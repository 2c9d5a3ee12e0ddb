import type { playTools } from "../descriptions/play.ts";
import type { HandlersOf } from "../handler.ts";

export const playHandlers: HandlersOf<typeof playTools> = {};
