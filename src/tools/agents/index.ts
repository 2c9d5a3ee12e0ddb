import type { Agent, WorkState } from "./agent.ts";
import { antigravity } from "./antigravity.ts";
import { claude } from "./claude.ts";
import { codex } from "./codex.ts";

/** The first is the usual one. */
export const agents: readonly Agent[] = [claude, codex, antigravity];

export const getAgent = (id: string | null): Agent => agents.find((agent) => agent.id === id) ?? agents[0]!;

/** Escape and Ctrl+C interrupt the agent, which doesn't report that. */
export const isInterruption = (typed: string): boolean => typed === "\x1b" || typed === "\x03";

export const afterInput = (state: WorkState, typed: string): WorkState => (isInterruption(typed) ? "idle" : state);
