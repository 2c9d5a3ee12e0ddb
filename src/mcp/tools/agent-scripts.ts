import type { agentScriptsTools } from "../descriptions/agent-scripts.ts";
import type { HandlersOf } from "../handler.ts";

export const agentScriptsHandlers: HandlersOf<typeof agentScriptsTools> = {};
