import type { Agent, HookInput, HookNotification, WorkState } from "../../../tools/agents/agent.ts";
import { afterInput, endsTools } from "../../../tools/agents/index.ts";
import { toast } from "../../../ui/toaster.tsx";
import { RecentOutput } from "./recent-output.ts";

interface Panel {
	isShown(): boolean;
	/** With the keyboard in the agent's prompt. */
	show(): void;
	onChange(state: WorkState): void;
	/** After an interruption, the agent may be working all the same: only its next end counts. */
	onWork(isWorking: boolean): void;
}

/** Milliseconds in which what the agent has printed before still arrives. */
const inFlight = 500;

/** Derives what the agent is doing from its events and output, and notifies the user. */
export class AgentWork {
	private _state: WorkState = "idle";
	private _isWorking = false;
	/** The notice about an unanswered question. */
	private _question: string | number | null = null;
	private readonly _output = new RecentOutput();
	private _interrupted = Number.NEGATIVE_INFINITY;

	constructor(private readonly _panel: Panel) {}

	/** Any further activity means that the question was answered. */
	private _enter(state: WorkState, isSure = true) {
		const isWorking = state !== "idle" || (this._isWorking && !isSure);
		if (isWorking !== this._isWorking) {
			this._isWorking = isWorking;
			this._panel.onWork(isWorking);
		}
		if (state === this._state) {
			return;
		}
		this._state = state;
		if (this._question !== null) {
			toast.dismiss(this._question);
			this._question = null;
		}
		this._output.forget();
		this._panel.onChange(state);
	}

	end(): void {
		this._enter("idle");
	}

	/** The agent has ended by itself. An open panel shows that; with a hidden one, the user may still be waiting for the agent. */
	noteExit(): void {
		const wasBusy = this._state !== "idle";
		this._enter("idle");
		if (wasBusy && !this._panel.isShown()) {
			this._tell({ tells: "error", text: "The agent has exited." });
		}
	}

	/** The agent uses a tool, so the user has allowed that. */
	noteTool(): void {
		if (this._state === "waiting") {
			this._enter("working");
		}
	}

	noteInput(agent: Agent, typed: string): void {
		const state = afterInput(this._state, typed);
		if (state !== this._state) {
			this._interrupted = performance.now();
			this._enter(state, endsTools(agent, typed));
		}
		if (typed === "\r") {
			this._interrupted = Number.NEGATIVE_INFINITY; // another request begins
			if (agent.isQuestion) {
				this.noteTool(); // the tool may run for a long time without any other event
			}
		}
	}

	noteHook(agent: Agent, event: string, input: HookInput): void {
		const notification = agent.followHook?.(this._state, event, input);
		if (notification) {
			this._enter(notification.state);
			this._tell(notification);
		}
	}

	noteOutput(agent: Agent, text: string): void {
		if (agent.isQuestion && this._state === "working" && agent.isQuestion(this._output.add(text))) {
			this._enter("waiting");
			this._tell({ tells: "question" });
		}
	}

	noteTitle(agent: Agent, title: string): void {
		const state = agent.readTitle?.(title);
		const isOld = state === "working" && performance.now() < this._interrupted + inFlight;
		const hasChanged = state !== this._state;
		if (!state || isOld) {
			return;
		}
		this._enter(state);
		if (hasChanged) {
			this._tell({ tells: ({ idle: "end", waiting: "question", working: undefined } as const)[state] });
		}
	}

	/** Includes a button to open the panel if it is hidden. */
	private _tell({ tells, text }: Pick<HookNotification, "tells" | "text">) {
		const options = {
			...(typeof text === "string" && text && { description: text }),
			...(!this._panel.isShown() && { action: { label: "Show", onClick: () => this._panel.show() } }),
		};
		if (tells === "end") {
			toast.success("AI Assistant is done", options);
		} else if (tells === "error") {
			toast.error("AI Assistant stopped because of an error", options);
		} else if (tells === "question") {
			const id = this._question ?? crypto.randomUUID();
			this._question = toast.warning("AI Assistant needs your input", { ...options, id, duration: Number.POSITIVE_INFINITY });
		}
	}
}
