import type { particlesAndSoundsTools } from "../descriptions/particles-and-sounds.ts";
import type { HandlersOf } from "../handler.ts";

export const particlesAndSoundsHandlers: HandlersOf<typeof particlesAndSoundsTools> = {};
