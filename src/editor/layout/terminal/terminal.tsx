import { paths } from "desktop-shell/page";
import { Component } from "react";
import { execNodePty, type NodePtyInstance } from "../../../tools/node-pty.ts";
import { onProjectConfigurationChangedObservable, projectConfiguration } from "../../../tools/project-configuration.ts";
import type { TerminalView } from "../../../ui/terminal-view.ts";
import type { Editor } from "../../main.tsx";

/** The user's shell, in the folder of the open project. */
export class EditorTerminal extends Component<{ editor: Editor }, { hasProject: boolean }> {
	override state = { hasProject: Boolean(projectConfiguration.path) };

	private _projectPath = projectConfiguration.path;
	private _view: TerminalView | null = null;
	private _shell: NodePtyInstance | null = null;
	/** What is shown or started last: whatever was started before it and comes later is not wanted any more. */
	private _current: object | null = null;
	private _stopObserving = () => {};

	override componentDidMount() {
		const observer = onProjectConfigurationChangedObservable.add(({ path }) => {
			if (path && path !== this._projectPath) {
				this._projectPath = path;
				this.setState({ hasProject: true });
				if (this._view) {
					void this._restartTerminal(this._view);
				}
			}
		});
		this._stopObserving = () => onProjectConfigurationChangedObservable.remove(observer);
	}

	override componentWillUnmount() {
		this._stopObserving();
		this._dispose();
	}

	override render() {
		return (
			<div className="flex h-full flex-col">
				<div className="border-b px-3 py-1.5 font-medium">Terminal</div>
				{this.state.hasProject ? (
					// Programs choose their colours for a dark ground, so it stays dark in the light theme.
					<div className="dark min-h-0 flex-1 bg-card p-2">
						<div ref={this._setArea} data-testid="terminal" className="size-full overflow-hidden" />
					</div>
				) : (
					<div className="flex flex-1 flex-col items-center justify-center gap-1 text-muted-foreground">
						<div>No Project Open</div>
						<div className="text-xs">Open a project to use the terminal</div>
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
			view.onInput((text) => this._shell?.write(text));
			view.onResize((columns, rows) => this._shell?.resize(columns, rows));
			await this._startShell(view);
		} catch (error) {
			this._fail(error);
		}
	}

	private async _restartTerminal(view: TerminalView) {
		this._shell?.kill();
		this._shell = null;
		view.clear();
		try {
			await this._startShell(view);
		} catch (error) {
			this._fail(error);
		}
	}

	private async _startShell(view: TerminalView) {
		const own = {};
		this._current = own;
		const cwd = paths.dirname(projectConfiguration.path!); // there is a terminal only while there is a project
		const shell = await execNodePty("", { interactive: true, cwd, cols: view.columns, rows: view.rows });
		if (this._current !== own) {
			shell.kill();
			return;
		}
		this._shell = shell;
		shell.showIn(view);
		// The view may have found its size meanwhile.
		shell.resize(view.columns, view.rows);
	}

	private _fail(error: unknown) {
		console.error("Failed to initialize terminal:", error);
		this._dispose();
	}

	private _dispose() {
		this._current = null;
		this._view?.dispose();
		this._view = null;
		this._shell?.kill();
		this._shell = null;
	}
}
