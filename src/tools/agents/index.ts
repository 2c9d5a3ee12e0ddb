import type { Agent, WorkState } from "./agent.ts";
import { antigravity } from "./antigravity.ts";
import { claude } from "./claude.ts";
import { codex } from "./codex.ts";

/** The first is the usual one. */
export const agents: readonly Agent[] = [claude, codex, antigravity];

export const getAgent = (id: string | null): Agent => agents.find((agent) => agent.id === id) ?? agents[0]!;

const escapeKey = "\x1b";

/** Escape and Ctrl+C interrupt the agent, which doesn't report that. */
const isInterruption = (typed: string): boolean => typed === escapeKey || typed === "\x03";

/** Whether a key ends the running tools. Escape may only have left a mode or closed a list of the agent. */
export const endsTools = ({ interruption }: Agent, typed: string): boolean =>
	isInterruption(typed) && (typed !== escapeKey || interruption === "key");

export const afterInput = (state: WorkState, typed: string): WorkState => (isInterruption(typed) ? "idle" : state);
