import type { lightsAndCamerasTools } from "../descriptions/lights-and-cameras.ts";
import type { HandlersOf } from "../handler.ts";

export const lightsAndCamerasHandlers: HandlersOf<typeof lightsAndCamerasTools> = {};
