/*
 * Feeds an `AgentWork` with the hooks, titles, output and keys of three agents, and checks the
 * states, working flags and notices that result. A map replaces the toaster: showing an id again
 * overwrites its notice, and dismissing removes it. Before each test, everything is reset and the
 * panel counts as shown, so a notice has a button only where a test hides the panel.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { WorkState } from "../../../tools/agents/agent.ts";
import { getAgent } from "../../../tools/agents/index.ts";
import { AgentWork } from "./work.ts";

interface Notice {
	title: string;
	description?: string;
	hasShow: boolean;
}

/** What stands on the screen, by the notices' ids. */
const notices = vi.hoisted(() => new Map<string, Notice>());

// Vitest moves this call above the imports, so the map that it fills has to come from
// `vi.hoisted`.
vi.mock("../../../ui/toaster.tsx", () => {
	const show = (title: string, { id = crypto.randomUUID() as string, description, action }: Record<string, unknown> & { id?: string }) => {
		notices.set(id, { title, ...(description ? { description: String(description) } : {}), hasShow: Boolean(action) });
		return id;
	};
	return { toast: { success: show, warning: show, error: show, dismiss: (id: string) => notices.delete(id) } };
});

const [claude, codex, antigravity] = ["claude", "codex", "antigravity"].map(getAgent) as [never, never, never];
let states: WorkState[];
let works: boolean[];
let isShown: boolean;
let work: AgentWork;

beforeEach(() => {
	notices.clear();
	states = [];
	works = [];
	isShown = true;
	work = new AgentWork({
		isShown: () => isShown,
		show() {},
		onChange: (state) => void states.push(state),
		onWork: (isWorking) => void works.push(isWorking),
	});
});

const shown = () => [...notices.values()];
const question = { title: "AI Assistant needs your input", hasShow: false };
const end = { title: "AI Assistant is done", hasShow: false };

// The second message arrives while the state is already "waiting". The state stays, and so does
// the notice's id, which makes the new text replace the old one. The tool then means an answer:
// leaving "waiting" dismisses the notice.
test("a question stands there once, changes in place, and goes with the answer", () => {
	const ask = (message: string) => work.noteHook(claude, "Notification", { notification_type: "permission_prompt", message });
	work.noteHook(claude, "UserPromptSubmit", {});
	ask("first");
	isShown = false;
	ask("second");
	expect(shown()).toEqual([{ ...question, description: "second", hasShow: true }]);
	work.noteTool();
	expect(shown()).toEqual([]);
	isShown = true;
	work.noteHook(claude, "Stop", {});
	expect(shown()).toEqual([end]);
	expect(states).toEqual(["working", "waiting", "working", "idle"]);
});

test("a notice tells that an agent has ended in the middle of its work, if its panel is hidden", () => {
	const exit = (isOpen: boolean) => {
		isShown = isOpen;
		work.noteHook(claude, "UserPromptSubmit", {});
		work.noteExit();
		return shown();
	};
	expect(exit(true)).toEqual([]);
	expect(exit(false)).toEqual([{ title: "AI Assistant stopped because of an error", description: "The agent has exited.", hasShow: true }]);
	notices.clear();
	// Idle by now, so this exit interrupts nothing and adds neither a state nor a notice.
	work.noteExit();
	expect([states, shown()]).toEqual([["working", "idle", "working", "idle"], []]);
});

test("titles that change ten times a second tell each change once", () => {
	for (const title of ["Ready", "⠋ Working", "⠙ Working", "[ ! ] Action Required", "⠹ Working", "x", "Ready", ""]) {
		work.noteTitle(codex, title);
	}
	expect(states).toEqual(["working", "waiting", "working", "idle"]);
	expect(shown()).toEqual([end]);

	// Its spinner turns once more after the user has stopped it.
	work.noteTitle(codex, "⠋ Working");
	notices.clear();
	for (const notify of [
		() => work.noteInput(codex, "\x1b"),
		() => work.noteTitle(codex, "⠙ Working"),
		() => work.noteTitle(codex, "Ready"),
	]) {
		// Escape makes the state idle and notes the time. The spinner's title comes within the 500
		// ms after that and is ignored, and "Ready" finds the state idle already, so no end is
		// announced.
		notify();
	}
	expect([states.at(-1), shown()]).toEqual(["idle", []]);
	// Enter clears the time of the interruption. Otherwise the next title would still count as a
	// late one.
	work.noteInput(codex, "\r");
	work.noteTitle(codex, "⠋ Working");
	expect(states.at(-1)).toBe("working");
});

test("a question is found in output that is cut anywhere and full of colours", () => {
	// Without its control sequences, this reads "Allow calling this tool?".
	const output = "\x1b]0;agy\x07\x1b[2J\x1b[33mAllow \x1b[1;4mcalling\x1b[0m this \x1b(Btool\x1b[38;2;1;2;3m?\x1b[0m";
	for (let cut = 0; cut <= output.length; cut++) {
		work.noteHook(antigravity, "PreInvocation", {});
		// Only the first round enters "working" from idle. Emptying the list here lets all rounds
		// expect the same states.
		states.length = 0;
		work.noteOutput(antigravity, output.slice(0, cut));
		work.noteOutput(antigravity, output.slice(cut));
		expect([cut, states, shown()]).toEqual([cut, ["waiting"], [question]]);
		work.noteInput(antigravity, "y");
		work.noteInput(antigravity, "\r");
		expect([states, shown()]).toEqual([["waiting", "working"], []]);
	}
	work.noteInput(antigravity, "\x1b");
	// Output is searched for questions only while the state is "working", so one that is printed
	// after Escape raises no notice.
	work.noteOutput(antigravity, output);
	expect(states.at(-1)).toBe("idle");
	expect(shown()).toEqual([]);
});

test("Escape may only have closed a list: the agent's work ends when it says so, and with Ctrl+C at once", () => {
	for (const [agent, begin, end] of [
		[claude, () => work.noteHook(claude, "UserPromptSubmit", {}), () => work.noteHook(claude, "Stop", {})],
		[codex, () => work.noteTitle(codex, "Working"), () => work.noteTitle(codex, "Ready")],
	] as const) {
		works.length = 0;
		work.noteInput(agent, "\r");
		begin();
		work.noteInput(agent, "\x1b");
		// The state is idle at once, but `onWork(false)` has to wait, as Escape isn't a sure end
		// for these two agents.
		expect([states.at(-1), works]).toEqual(["idle", [true]]);
		// The state doesn't change any more, yet the working flag must still fall.
		end();
		expect(works).toEqual([true, false]);
		work.noteInput(agent, "\r");
		begin();
		work.noteInput(agent, "\x03");
		expect(works).toEqual([true, false, true, false]);
	}
	// For this agent, Escape is a sure end.
	work.noteHook(antigravity, "PreInvocation", {});
	work.noteInput(antigravity, "\x1b");
	expect(works.at(-1)).toBe(false);
});
