import type { meshesTools } from "../descriptions/meshes.ts";
import type { HandlersOf } from "../handler.ts";

export const meshesHandlers: HandlersOf<typeof meshesTools> = {};
