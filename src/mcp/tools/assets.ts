import type { assetsTools } from "../descriptions/assets.ts";
import type { HandlersOf } from "../handler.ts";

export const assetsHandlers: HandlersOf<typeof assetsTools> = {};
