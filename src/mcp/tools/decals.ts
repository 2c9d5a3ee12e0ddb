import type { decalsTools } from "../descriptions/decals.ts";
import type { HandlersOf } from "../handler.ts";

export const decalsHandlers: HandlersOf<typeof decalsTools> = {};
