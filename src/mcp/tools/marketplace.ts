import type { marketplaceTools } from "../descriptions/marketplace.ts";
import type { HandlersOf } from "../handler.ts";

export const marketplaceHandlers: HandlersOf<typeof marketplaceTools> = {};
