/*
 * Runs one agent session in a terminal and ties its helpers to the session's lifetime: a server
 * for event reports, a watcher of the assets folder and the agent's kept data. Starting goes
 * through several awaits, and ending may happen during each of them. The ended flag is therefore
 * checked after each await, and whatever has just been created is released there if the end came
 * first. An object serves a single session, since the flag is never reset.
 */
import { paths } from "desktop-shell/page";
import { keepAgentData, removeAgentData } from "../../../project/agent-data.ts";
import type { Agent, AgentExecutable, HookInput, Listener } from "../../../tools/agents/agent.ts";
import { execNodePty, type NodePtyInstance } from "../../../tools/node-pty.ts";
import { askMainProcess } from "../../../tools/window-messages.ts";
import type { TerminalView } from "../../../ui/terminal-view.ts";
import type { Editor } from "../../main.tsx";
import { type HooksServer, startHooksServer } from "./hooks.ts";
import { AssistantAssetsWatcher } from "./watcher.ts";

export interface RunOptions {
	agent: Agent;
	executable: AgentExecutable;
	projectPath: string;
	resume: boolean;
	/** The tools of this window. */
	server: Listener;
	onHook(event: string, input: HookInput): void;
	onOutput(text: string): void;
	onExit(code: number): void;
}

/** One session of an agent, with everything that exists only as long as it. It can be ended at any time, even while it starts. */
export class AgentRun {
	private _hasEnded = false;
	private _terminal: NodePtyInstance | null = null;
	private _hooks: HooksServer | null = null;
	private _watcher: AssistantAssetsWatcher | null = null;
	/** While the agent works. */
	private _endKeeping: ReturnType<typeof keepAgentData> | null = null;

	constructor(
		private readonly _editor: Editor,
		readonly options: RunOptions,
	) {}

	/** False: the session was ended meanwhile. */
	async start(view: TerminalView): Promise<boolean> {
		const { agent, executable, projectPath, resume, server, onHook, onOutput, onExit } = this.options;
		const events = agent.getHookEvents?.(executable.version) ?? [];
		if (events.length > 0) {
			const hooks = await startHooksServer({
				events,
				answer: agent.hookAnswer ?? "",
				// Checked when the event arrives, not when the server starts, since a report can
				// still be delivered after the session has ended.
				onHook: (event, input) => !this._hasEnded && onHook(event, input),
			});
			this._hooks = hooks;
			// An end() during the await found no server in the field and closed nothing, so it is
			// closed here.
			if (this._hasEnded) {
				void hooks.close();
				return false;
			}
		}
		const { path, version } = executable;
		const hooks = this._hooks && { url: this._hooks.url, token: this._hooks.token };
		const { notices, ...command } = await askMainProcess("main:prepare-agent", { agent: agent.id, path, version, resume, server, hooks });
		// The hooks server is already in its field by now, so end() has closed it.
		if (this._hasEnded) {
			return false;
		}
		for (const { level, text } of notices) {
			this._editor.layout.console[level](text);
		}
		const folder = paths.dirname(projectPath);
		const size = { cols: view.columns, rows: view.rows };
		const options = { ...size, cwd: folder, interactive: true, name: "xterm-256color" };
		const terminal = await execNodePty("", { ...command, ...options }).catch(() => {
			throw new Error(
				"The agent's terminal could not be started. If terminals are missing on this computer, install python3, make and g++, and start the editor again.",
			);
		});
		// The same as with the server: end() had no terminal to kill yet.
		if (this._hasEnded) {
			terminal.kill();
			return false;
		}
		this._terminal = terminal;
		terminal.onGetDataObservable.add(onOutput);
		terminal.onExitObservable.add((code) => {
			// Only an exit that the agent made itself is reported. Killing the terminal in end()
			// sets the flag first, so onExit stays silent.
			if (!this._hasEnded) {
				this.end();
				onExit(code);
			}
		});
		terminal.showIn(view);
		// The view may have found its size meanwhile.
		terminal.resize(view.columns, view.rows);
		// In a large project this takes a while, so nobody waits for it.
		this._watcher = new AssistantAssetsWatcher(this._editor, paths.join(folder, "assets"));
		this._watcher.start();
		return true;
	}

	write(text: string): void {
		this._terminal?.write(text);
	}

	resize(columns: number, rows: number): void {
		this._terminal?.resize(columns, rows);
	}

	get isStarted(): boolean {
		return this._terminal !== null && !this._hasEnded;
	}

	/** Once the agent is idle, its scripts are no longer needed. */
	noteWork(isWorking: boolean): void {
		if (isWorking) {
			// Repeated reports of work share one keeping, so that a single call ends it.
			this._endKeeping ??= keepAgentData(this.options.projectPath);
		} else {
			void this._removeData();
		}
	}

	private async _removeData() {
		const endKeeping = this._endKeeping;
		// Cleared before the await, so work that begins during it gets a keeping of its own.
		this._endKeeping = null;
		await endKeeping?.();
		await removeAgentData(this.options.projectPath);
	}

	end(): void {
		if (!this._hasEnded) {
			this._hasEnded = true;
			this._terminal?.kill();
			this._watcher?.stop();
			void this._hooks?.close();
			void this._removeData();
		}
	}
}
