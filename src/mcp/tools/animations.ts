import type { animationsTools } from "../descriptions/animations.ts";
import type { HandlersOf } from "../handler.ts";

export const animationsHandlers: HandlersOf<typeof animationsTools> = {};
