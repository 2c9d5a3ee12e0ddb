import { paths } from "desktop-shell/page";
import { Component } from "react";
import { askForTrust, onProjectTrustedObservable } from "../../../project/load/trust.ts";
import { listen } from "../../../tools/listen.ts";
import { execNodePty, type NodePtyInstance } from "../../../tools/node-pty.ts";
import { onProjectConfigurationChangedObservable, projectConfiguration } from "../../../tools/project-configuration.ts";
import { isProjectTrusted } from "../../../tools/project-trust.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { Button } from "../../../ui/button.tsx";
import type { TerminalView } from "../../../ui/terminal-view.ts";
import { LeaveTerminalHint, leavesTerminal } from "../../leave-terminal.tsx";
import type { Editor } from "../../main.tsx";

interface TerminalState {
	projectPath: string | null;
	/**
	 * No shell is started in an untrusted project, because even a prompt may run programs that the folder's settings name. Null
	 * until it is known.
	 */
	isTrusted: boolean | null;
}

/** The user's shell, in the folder of the open project. */
export class EditorTerminal extends Component<{ editor: Editor }, TerminalState> {
	override state: TerminalState = { projectPath: null, isTrusted: null };

	private _view: TerminalView | null = null;
	private _shell: NodePtyInstance | null = null;
	/** While the shell starts. */
	private _typedEarly = "";
	/** The latest start. Earlier ones that are complete only afterwards are discarded. */
	private _current: object | null = null;
	private readonly _stops: (() => void)[] = [];

	override componentDidMount() {
		this._stops.push(
			listen(onProjectConfigurationChangedObservable, () => void this._openProject()),
			listen(onProjectTrustedObservable, (folder) => this._trust(folder)),
		);
		void this._openProject();
	}

	override componentWillUnmount() {
		for (const stop of this._stops.splice(0)) {
			stop();
		}
		this._dispose();
	}

	focus(): void {
		this._view?.focus();
	}

	/** This also ends the shell of the previous project. */
	private async _openProject() {
		const { path: projectPath } = projectConfiguration;
		if (projectPath && projectPath !== this.state.projectPath) {
			this.setState({ projectPath, isTrusted: null });
			const isTrusted = await isProjectTrusted(paths.dirname(projectPath));
			this.setState((state) => (state.projectPath === projectPath && state.isTrusted === null ? { isTrusted } : null));
		}
	}

	/** Ignores answers for other projects, since another one may have been opened meanwhile. */
	private _trust(folder: string) {
		this.setState(({ projectPath }) => (projectPath && paths.dirname(projectPath) === folder ? { isTrusted: true } : null));
	}

	override render() {
		const { projectPath, isTrusted } = this.state;
		return (
			<div className="flex h-full flex-col">
				<div className="flex items-center justify-between gap-2 border-b px-3 py-1.5 font-medium">
					Terminal
					{isTrusted && <LeaveTerminalHint />}
				</div>
				{projectPath && isTrusted && (
					// Most programs expect a dark terminal, so it is dark in the light theme, too.
					<div className="dark min-h-0 flex-1 bg-card p-2">
						<div key={projectPath} ref={this._setArea} data-testid="terminal" className="size-full overflow-hidden" />
					</div>
				)}
				{(!projectPath || isTrusted === false) && (
					<div className="flex flex-1 flex-col items-center justify-center gap-1 text-muted-foreground">
						<div>{projectPath ? "Project Not Trusted" : "No Project Open"}</div>
						<div className="text-xs">
							{projectPath
								? "A terminal runs programs in the project's folder, so it waits until you trust the project"
								: "Open a project to use the terminal"}
						</div>
						{projectPath && (
							<Button size="sm" className="mt-2" onClick={() => void askForTrust(paths.dirname(projectPath))}>
								Trust Project...
							</Button>
						)}
					</div>
				)}
			</div>
		);
	}

	private readonly _setArea = (area: HTMLElement | null) => {
		this._dispose();
		if (area) {
			void this._initializeTerminal(area);
		}
	};

	private async _initializeTerminal(area: HTMLElement) {
		const own = {};
		this._current = own;
		try {
			const { TerminalView } = await import("../../../ui/terminal-view.ts");
			if (this._current !== own) {
				return;
			}
			const view = new TerminalView(area);
			this._view = view;
			view.leaveKeys(leavesTerminal);
			view.onInput((text) => {
				if (this._shell) {
					this._shell.write(text);
				} else {
					this._typedEarly += text;
				}
			});
			view.onKey(() => this._replaceEndedShell(view));
			view.onResize((columns, rows) => this._shell?.resize(columns, rows));
			await this._startShell(view);
		} catch (error) {
			this._fail(error);
		}
	}

	private async _startShell(view: TerminalView) {
		const own = {};
		this._current = own;
		const cwd = paths.dirname(this.state.projectPath!); // there is a terminal only while there is a project
		const shell = await execNodePty("", { interactive: true, cwd, cols: view.columns, rows: view.rows });
		if (this._current !== own) {
			shell.kill();
			return;
		}
		this._shell = shell;
		shell.showIn(view);
		shell.write(this._typedEarly);
		this._typedEarly = "";
		// The size of the view may have changed while the shell was started.
		shell.resize(view.columns, view.rows);
	}

	/** By a key, since shells end with Ctrl+D, which is also a key of the viewport. */
	private _replaceEndedShell(view: TerminalView) {
		const ended = this._shell;
		if (ended?.exited) {
			this._shell = null;
			this._startShell(view).catch((error) => {
				this._shell = ended;
				this._fail(error);
			});
		}
	}

	private _fail(error: unknown) {
		console.error("Failed to initialize terminal:", error);
		this._view?.write(`No terminal could be started: ${reasonOf(error)}\r\n`);
	}

	private _dispose() {
		this._current = null;
		this._view?.dispose();
		this._view = null;
		this._shell?.kill();
		this._shell = null;
		this._typedEarly = "";
	}
}
