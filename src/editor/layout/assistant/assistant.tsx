/*
 * Runs a coding agent in a terminal panel and connects it to the editor through a local MCP
 * server. A start asks for trust, finds the executable, loads server, terminal and run code
 * together, and then launches an AgentRun. The server and the terminal are created once and reused
 * by later sessions, whereas each session has its own run. Since every step of a start is
 * asynchronous, the _wish field identifies the current one, and overtaken starts stop by
 * themselves. Terminal input, titles, hooks and tool requests all flow into one AgentWork, which
 * reports the working state to the editor.
 */
import { paths, system } from "desktop-shell/page";
import { Component, createRef, type DragEvent } from "react";
import type { MCPServerHandle } from "../../../mcp/server.ts";
import { askForTrust } from "../../../project/load/trust.ts";
import type { AgentExecutable } from "../../../tools/agents/agent.ts";
import { endsTools, getAgent } from "../../../tools/agents/index.ts";
import { getMenuItems } from "../../../tools/commands.ts";
import { openSingleFileDialog } from "../../../tools/dialog.ts";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { arePressed } from "../../../tools/keys.ts";
import {
	tryGetAssistantAgentFromLocalStorage,
	tryGetAssistantExecutablePathFromLocalStorage,
	trySetAssistantAgentInLocalStorage,
	trySetAssistantExecutablePathInLocalStorage,
} from "../../../tools/local-storage.ts";
import { onProjectConfigurationChangedObservable, projectConfiguration } from "../../../tools/project-configuration.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { askMainProcess } from "../../../tools/window-messages.ts";
import type { TerminalView } from "../../../ui/terminal-view.ts";
import { assetsDragType, readDroppedAssets } from "../../dragged.ts";
import { leavesTerminal } from "../../leave-terminal.tsx";
import type { Editor } from "../../main.tsx";
import { toPromptText } from "./prompt-text.ts";
import type { AgentRun } from "./run.ts";
import { type AssistantActions, AssistantHeader, AssistantPlaceholder, AssistantWelcome, ExitedBar } from "./view.tsx";
import { AgentWork } from "./work.ts";

/**
 * A successful start passes through "searching", "starting" and "running", and ends in "exited"
 * when the agent quits. It can branch off to "no-project", "not-found" or "error", from which a
 * restart is possible.
 */
export interface AssistantState {
	status: "idle" | "no-project" | "searching" | "not-found" | "starting" | "running" | "exited" | "error";
	agent: string;
	executable: AgentExecutable | null;
	error: string | null;
	exitCode: number | null;
	/** The tool that the agent is using, or has used last. */
	activity: string | null;
	dragOver: boolean;
	welcome: boolean;
}

interface AssistantProps {
	editor: Editor;
	/** Whether the panel is visible. A hidden agent keeps working. */
	open: boolean;
}

const terminalOptions = {
	fontSize: 13,
	lineHeight: 1.15,
	fontFamily: "'Menlo', 'Monaco', 'Consolas', 'Courier New', monospace",
	scrollback: 5000,
	convertEol: false,
};

/** Programs ask for the background colour. In the light theme the answer is white, though the terminal itself uses the panel's colour. */
const themes = {
	dark: {
		background: "#00000000",
		foreground: "#d4d4d4",
		cursor: "#d4d4d4",
		selectionBackground: "rgba(255, 255, 255, 0.3)",
		selectionForeground: "#ffffff",
	},
	light: {
		background: "#ffffff00",
		foreground: "#1f2328",
		cursor: "#1f2328",
		cursorAccent: "#ffffff",
		selectionBackground: "rgba(0, 0, 0, 0.2)",
		selectionForeground: "#000000",
	},
};

const saveKeys = getMenuItems().find(({ id }) => id === "save-project") ?? {};

const getTheme = () => themes[document.documentElement.classList.contains("dark") ? "dark" : "light"];

/** The user's own coding agent, working in the open scene. */
export class EditorAssistant extends Component<AssistantProps, AssistantState> {
	override state: AssistantState = {
		status: "idle",
		agent: getAgent(tryGetAssistantAgentFromLocalStorage()).id,
		executable: null,
		error: null,
		exitCode: null,
		activity: null,
		dragOver: false,
		welcome: this.props.open,
	};

	private readonly _area = createRef<HTMLDivElement>();
	/**
	 * The promise lets overlapping starts share one terminal. The field below holds the same
	 * terminal once it is ready, for code that can't wait.
	 */
	private _view: Promise<TerminalView> | null = null;
	private _shownView: TerminalView | null = null;
	private _server: Promise<MCPServerHandle> | null = null;
	private _run: AgentRun | null = null;
	/** The latest start. Earlier ones end at their next step. */
	private _wish: object | null = null;
	/**
	 * The project of the latest start, by which a change of configuration is recognized as a
	 * change of project.
	 */
	private _projectPath: string | null = null;
	private readonly _work = new AgentWork({
		isShown: () => this.props.open,
		show: () => {
			this.props.editor.setAssistantOpen(true);
			this.focus();
		},
		onChange: (assistantWorkState) => this.props.editor.setState({ assistantWorkState }),
		onWork: (isWorking) => this._run?.noteWork(isWorking),
	});
	private _activityEnd: ReturnType<typeof setTimeout> | undefined;
	/**
	 * The theme is a class on the document's root element, so a change of that attribute is the
	 * signal to recolour the terminal.
	 */
	private readonly _themes = new MutationObserver(() => this._shownView?.setTheme(getTheme()));

	/**
	 * A change that keeps the path doesn't disturb the agent. With the panel hidden and no
	 * session, nothing is started either.
	 */
	private readonly _projects = onProjectConfigurationChangedObservable.add(({ path }) => {
		if (path !== this._projectPath && (this._wish || this.props.open)) {
			void this.restart(false);
		}
	});

	private readonly _actions: AssistantActions = {
		restart: (resume) => void this.restart(resume),
		chooseAgent: (agent) => {
			if (agent !== this.state.agent) {
				trySetAssistantAgentInLocalStorage(agent);
				// Restarts in the callback because _startAgent reads the agent from the state,
				// which setState may not have updated before then.
				this.setState({ agent, executable: null }, () => (this._wish || this.props.open) && void this.restart(false));
			}
		},
		locateExecutable: () => {
			const { id, name } = getAgent(this.state.agent);
			const path = openSingleFileDialog({ title: `Locate the ${name} executable` });
			if (path) {
				trySetAssistantExecutablePathInLocalStorage(id, path);
				void this.restart(false);
			}
		},
		findAutomatically: () => {
			trySetAssistantExecutablePathInLocalStorage(this.state.agent, null);
			void this.restart(false);
		},
		// The result tells the caller whether there was a running agent to go on with.
		goOn: () => {
			if (this.isRunning) {
				this.focus();
			}
			return this.isRunning;
		},
	};

	override componentDidMount() {
		this._themes.observe(document.documentElement, { attributeFilter: ["class"] });
		if (this.props.open) {
			void this.start(false);
		}
	}

	override componentDidUpdate(before: AssistantProps) {
		if (this.props.open && !before.open) {
			this.setState({ welcome: true });
			// Only these two states start an agent on opening. After an exit, a failure or a
			// fruitless search, the panel keeps showing that outcome until the user acts.
			if (this.state.status === "idle" || this.state.status === "no-project") {
				void this.start(false);
			} else {
				requestAnimationFrame(() => this.focus());
			}
		}
	}

	override componentWillUnmount() {
		onProjectConfigurationChangedObservable.remove(this._projects);
		this._themes.disconnect();
		// Clears the wish as well, so a start that is still waiting stops at its next check.
		this._end();
		this._shownView?.dispose();
		this._server?.then((server) => server.close()).catch(() => {}); // whoever called it got the error
	}

	get isRunning(): boolean {
		return this.state.status === "running";
	}

	focus(): void {
		this._shownView?.focus();
	}

	/** Does nothing while an agent runs or starts. */
	async start(resume: boolean): Promise<void> {
		// The wish stays set while an agent runs, not just while it starts. Exit, failure and a
		// fruitless search clear it, and then this method works again.
		if (!this._wish) {
			await this.restart(resume);
		}
	}

	/** Ends the agent that runs or starts. Settles when the new one runs, or has failed. */
	async restart(resume: boolean): Promise<void> {
		// Must come before the new wish is set, because it clears whichever wish is current and
		// ends the agent in the main process.
		this._end();
		const projectPath = projectConfiguration.path;
		this._projectPath = projectPath;
		if (!projectPath) {
			this.setState({ status: "no-project" });
			return;
		}
		// An empty object serves as a unique identity. If a second restart comes while the first
		// waits for the executable, the first finds another object in _wish and returns without
		// touching the state.
		const wish = {};
		this._wish = wish;
		const isWanted = () => this._wish === wish;
		this.setState({ status: "searching", error: null, exitCode: null });
		try {
			await this._startAgent(projectPath, resume, isWanted);
		} catch (error) {
			// Errors of an overtaken start are dropped, since the status belongs to the newer one
			// by now.
			if (isWanted()) {
				this._end();
				this.setState({ status: "error", error: reasonOf(error) });
			}
		}
	}

	/**
	 * After each wait, isWanted is checked before the state changes or a run is created, as the
	 * user may have switched agent or project, or closed the session.
	 */
	private async _startAgent(projectPath: string, resume: boolean, isWanted: () => boolean) {
		// Agents run commands from a project's own settings.
		if (!(await askForTrust(paths.dirname(projectPath)))) {
			throw new Error("The project is not trusted, so no agent runs in its folder.");
		}
		const agent = getAgent(this.state.agent);
		// While the trust question was open, this start may have been overtaken. Then no search is
		// begun, as nobody would end it.
		const executable = isWanted()
			? await askMainProcess("main:find-agent", agent.id, tryGetAssistantExecutablePathFromLocalStorage(agent.id))
			: null;
		if (!isWanted()) {
			return;
		}
		if (!executable) {
			// Clearing the wish is enough here: there is no run yet and the search is over, so
			// _end would have nothing to stop.
			this._wish = null;
			this.setState({ status: "not-found", executable: null });
			return;
		}
		this.setState({ status: "starting", executable });
		const [{ port, token }, view, { AgentRun }] = await Promise.all([this._getServer(), this._getView(), import("./run.ts")]);
		if (!isWanted()) {
			return;
		}
		// The terminal is reused and would still show the previous session.
		view.clear();
		const run = new AgentRun(this.props.editor, {
			...{ agent, executable, projectPath, resume },
			server: { url: `http://127.0.0.1:${port}`, token },
			onHook: (event, input) => this._work.noteHook(agent, event, input),
			onOutput: (text) => this._work.noteOutput(agent, text),
			onExit: (exitCode) => {
				// Noted before _end, which also ends the work that this call refers to.
				this._work.noteExit();
				this._end();
				this.setState({ status: "exited", exitCode });
			},
		});
		// Stored before it starts, so that _end can stop it and changes of size reach it during
		// the start.
		this._run = run;
		if (await run.start(view)) {
			// A hidden terminal can't be focused.
			this.setState({ status: "running" }, () =>
				requestAnimationFrame(() => {
					view.fit();
					// An agent may take a while to start. By then the user may be typing elsewhere, and must not be interrupted.
					if (!isDomTextInputFocused()) {
						view.focus();
					}
				}),
			);
		}
	}

	private _end() {
		// Without a wish there is nothing to end, so repeated calls are harmless and send no
		// further message to the main process.
		if (this._wish) {
			this._wish = null;
			this._run?.end();
			this._run = null;
			this._breakOff();
			this._work.end();
			// Includes a search that is still running.
			void askMainProcess("main:end-agent");
		}
	}

	/** Processes that the agent has started would otherwise continue without it. */
	private _breakOff() {
		this._server?.then((server) => server.breakOff()).catch(() => {}); // whoever called it got the error
	}

	/** One server for all sessions. It includes most of the editor, so it is loaded with the first session. */
	private _getServer(): Promise<MCPServerHandle> {
		// Port 0 lets the system pick a free port, which _startAgent reads from the handle. The
		// promise is stored at once, so that overlapping starts don't launch two servers.
		this._server ??= import("../../../mcp/server.ts")
			.then(({ createToken, startMcpServer }) => startMcpServer(this.props.editor, { port: 0, token: createToken() }))
			.then((server) => {
				server.onRequestObservable.add((activity) => {
					// Keeps the display steady between calls: if a response comes at 200 ms and
					// the next request at 1000 ms, the pending reset is cancelled. The activity
					// vanishes 1.5 seconds after the last response.
					clearTimeout(this._activityEnd);
					this.setState({ activity });
					this._work.noteTool();
				});
				server.onResponseObservable.add(() => {
					clearTimeout(this._activityEnd);
					this._activityEnd = setTimeout(() => this.setState({ activity: null }), 1500);
				});
				return server;
			})
			.catch((error) => {
				// A failed server is forgotten, so the next start tries again instead of getting
				// the same rejection.
				this._server = null;
				throw error;
			});
		return this._server;
	}

	private _getView(): Promise<TerminalView> {
		this._view ??= import("../../../ui/terminal-view.ts").then(({ TerminalView }) => {
			// The panel may have been unmounted while the module was loading.
			if (!this._area.current) {
				this._view = null;
				throw new Error("The terminal of the assistant is not mounted.");
			}
			// After each change of size, an agent redraws its whole screen, and the panel slides.
			const view = new TerminalView(this._area.current, { ...terminalOptions, theme: getTheme() }, 100);
			// The terminal outlives single runs, so its events go through methods that look up the
			// current run each time.
			view.onInput((text) => this._type(text));
			view.onResize((columns, rows) => this._run?.resize(columns, rows));
			view.onKey(() => this.state.welcome && this.setState({ welcome: false }));
			view.onTitle((title) => this._readTitle(title));
			// The agent's prompt has the focus after each request, and agents have no key for saving.
			view.leaveKeys((event) => arePressed(saveKeys, event) || leavesTerminal(event));
			this._shownView = view;
			view.fit();
			return view;
		});
		return this._view;
	}

	private _type(text: string) {
		// Input is dropped unless a started run can take it.
		if (this._run?.isStarted) {
			this._run.write(text);
			// Some input makes the agent abandon its tools. Their work in the editor is then
			// broken off too.
			if (endsTools(this._run.options.agent, text)) {
				this._breakOff();
			}
			this._work.noteInput(this._run.options.agent, text);
		}
	}

	private _readTitle(title: string) {
		if (this._run?.isStarted) {
			const { agent } = this._run.options;
			// For agents whose interruption shows in the title alone, an idle title is the sign to
			// break off.
			if (agent.interruption === "title" && agent.readTitle?.(title) === "idle") {
				this._breakOff();
			}
			this._work.noteTitle(agent, title);
		}
	}

	// ── Dropped files ──

	private readonly _dragOver = (event: DragEvent) => {
		if (this._run?.isStarted && event.dataTransfer.types.some((type) => type === assetsDragType || type === "Files")) {
			// Without this the browser wouldn't accept a drop here, and _drop wouldn't be called.
			event.preventDefault();
			event.dataTransfer.dropEffect = "copy";
			this.setState({ dragOver: true });
		}
	};

	private readonly _drop = async (event: DragEvent) => {
		this.setState({ dragOver: false });
		if (!this._run?.isStarted || !this._shownView || !this._projectPath) {
			return;
		}
		// Has to happen before the first await, because the browser carries out its default action
		// as soon as the handler yields.
		event.preventDefault();
		const assets = readDroppedAssets(this.props.editor, event);
		// Assets dragged within the editor take precedence; otherwise the files come from the
		// system.
		const dropped = assets.length > 0 ? assets : await system.droppedPaths(event.dataTransfer.files);
		const text = toPromptText(dropped, this._projectPath);
		if (text) {
			// The space separates the paths from what the user types next.
			this._shownView.paste(`${text} `);
			this._shownView.focus();
		}
	};

	override render() {
		const { state, _actions: actions } = this;
		const { editor } = this.props;
		const agent = getAgent(state.agent);
		const chosenPath = tryGetAssistantExecutablePathFromLocalStorage(agent.id);
		// The terminal's element is rendered in every status and merely made invisible, since
		// _getView needs it during "starting". After an exit, the last output stays readable.
		const isShown = state.status === "running" || state.status === "exited";
		return (
			<section aria-label="AI Assistant" className="flex h-full flex-col bg-card" data-testid="assistant" data-status={state.status}>
				<AssistantHeader editor={editor} state={state} agent={agent} chosenPath={chosenPath} actions={actions} />
				{state.welcome && <AssistantWelcome onClose={() => this.setState({ welcome: false })} />}
				<div
					className={`relative min-h-0 flex-1 ${state.dragOver ? "outline-2 outline-ring -outline-offset-2" : ""}`}
					onDragOver={this._dragOver}
					onDragLeave={() => this.setState({ dragOver: false })}
					onDrop={this._drop}
				>
					<div className={`absolute inset-2 ${isShown ? "" : "invisible"}`}>
						<div ref={this._area} className="size-full overflow-hidden" />
					</div>
					<AssistantPlaceholder state={state} agent={agent} chosenPath={chosenPath} actions={actions} />
					{state.status === "exited" && <ExitedBar agent={agent} exitCode={state.exitCode} actions={actions} />}
				</div>
			</section>
		);
	}
}
