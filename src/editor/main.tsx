/*
 * Holds the root component of an editor window and mounts it for a project window. Rendering
 * creates the layout and the dialogs, whose open flags are in the state. Once mounted, the
 * component connects messages, keys and observables to their handlers and then reports the window
 * ready. A project arrives later, by a message that leads to openProject, which waits for the
 * scene and the application's folder before it loads anything.
 */
import { application, currentWindow, paths } from "desktop-shell/page";
import { Component } from "react";
import { createRoot } from "react-dom/client";
import { clearInterruptedImports } from "../marketplace/import-asset.ts";
import { getProviders } from "../marketplace/registry.ts";
import { removeAgentData } from "../project/agent-data.ts";
import { exportSavedScene } from "../project/export/export.ts";
import { loadProject } from "../project/load/project.ts";
import { followTrust } from "../project/load/trust.ts";
import { showChangedFiles } from "../project/reload/returned.ts";
import { listOnDashboard } from "../project/save/dashboard-record.ts";
import { onConsoleLineObservable } from "../tools/console-lines.ts";
import { onProjectSavedObservable } from "../tools/observables.ts";
import { checkNodeJSAvailable, checkVisualStudioCodeAvailable, nodeJSAvailable, visualStudioCodeAvailable } from "../tools/process.ts";
import { onProjectConfigurationChangedObservable, projectConfiguration } from "../tools/project-configuration.ts";
import { announceTrust } from "../tools/project-trust.ts";
import { reasonOf } from "../tools/reason.ts";
import { wait, waitUntil } from "../tools/tools.ts";
import { tellUncaughtErrors } from "../tools/uncaught-errors.ts";
import { onWindowMessage } from "../tools/window-messages.ts";
import { showAlert, showConfirm } from "../ui/dialog.tsx";
import { Toaster } from "../ui/toaster.tsx";
import { handleCommandKeys, runCommand } from "./commands.ts";
import { reportRecovery } from "./crash-recovery.tsx";
import { DialogBoundary } from "./dialog-boundary.tsx";
import { CommandPalette } from "./dialogs/command-palette/command-palette.tsx";
import { EditorEditProjectComponent } from "./dialogs/edit-project/edit-project.tsx";
import { EditorGenerateProjectComponent } from "./dialogs/generate/generate.tsx";
import { EditorEditPreferencesComponent } from "./dialogs/preferences/preferences.tsx";
import type { EditorWindow } from "./editor-window.ts";
import { followEdits } from "./edits/followers.ts";
import { giveKeyboardToScene, isPanelInScope } from "./keyboard-scope.ts";
import { getNativeMenuOptions } from "./layout/toolbar/menus.ts";
import { EditorLayout } from "./layout.tsx";
import { LayoutBoundary } from "./layout-boundary.tsx";
import { onEditorMessage, sendToMainProcess } from "./messages.ts";
import { protectScene, protectSettings } from "./project-work.ts";
import { createEditorState, type EditorState } from "./state.ts";
import { lookForUnsavedWork } from "./unsaved-work.ts";

export interface EditorProps {
	/** Absolute path of the project file, or null until the main process names one. */
	projectPath: string | null;
	/** The scene folder that a scene window edits; absent in a project window. */
	editedScenePath?: string;
}

/**
 * The root of an editor window. It holds references and shared state; behaviour lives in functions that take it as
 * their first argument.
 */
export class Editor extends Component<EditorProps, EditorState> implements EditorWindow {
	/**
	 * Unset until React has called the ref below, despite the type. Code that may run earlier has
	 * to use optional chaining, as the waits for the scene do.
	 */
	layout!: EditorLayout;
	commandPalette!: CommandPalette;
	/** The application's own folder; null until known. The viewport waits for it. */
	path: string | null = null;

	/**
	 * Field initializers run after the constructor of Component, so the props are already there.
	 */
	override state = createEditorState(this.props.projectPath);

	override render() {
		return (
			<div className="h-full w-full">
				<LayoutBoundary>
					<EditorLayout
						editor={this}
						ref={(layout) => {
							// React calls an inline ref with null and then with the instance again
							// whenever a new function replaces it, thus at each render, and with
							// null on unmounting. Keeping the last instance means that handlers
							// never find null here.
							this.layout = layout ?? this.layout;
						}}
					/>
				</LayoutBoundary>
				<DialogBoundary>
					<CommandPalette
						editor={this}
						ref={(palette) => {
							this.commandPalette = palette ?? this.commandPalette;
						}}
					/>
					<EditorEditProjectComponent editor={this} open={this.state.editProject} onClose={() => this.setState({ editProject: false })} />
					<EditorGenerateProjectComponent
						editor={this}
						open={this.state.generateProject}
						onClose={() => this.setState({ generateProject: false })}
					/>
					<EditorEditPreferencesComponent
						editor={this}
						open={this.state.editPreferences}
						onClose={() => this.setState({ editPreferences: false })}
					/>
				</DialogBoundary>
				<Toaster />
			</div>
		);
	}

	/**
	 * Listeners come first and the waits after them, so that messages, keys and console lines that
	 * arrive during the waits are handled.
	 */
	override async componentDidMount() {
		this._answerCommands();
		document.addEventListener("keydown", (event) => handleCommandKeys(this, event));
		followEdits(this);
		// A function and not the path itself, since openProject sets the path only later.
		followTrust(() => projectConfiguration.path);
		// The user comes back from a paint program.
		window.addEventListener("focus", () => void showChangedFiles(this));
		protectScene(this);
		protectSettings(this);
		// The level names the console method to call. The layout is looked up for each line, so
		// the current instance gets it.
		onConsoleLineObservable.add(({ level, text }) => this.layout.console[level](text));
		tellUncaughtErrors();
		// The project's own running server then has the latest version.
		onProjectSavedObservable.add(() => exportSavedScene(this));

		// The user's shell may start slowly, so the window only waits for it briefly.
		const probe = checkNodeJSAvailable().then(() => this.setState({ nodeJSAvailable }));
		// A probe that takes more than a second isn't lost: it still updates the state when it
		// finishes, after the window has been reported ready.
		await Promise.race([probe, wait(1000)]);
		void checkVisualStudioCodeAvailable().then(() => this.setState({ visualStudioCodeAvailable }));
		currentWindow.ready("editor");
		reportRecovery();

		// The scene may appear only after the window is ready, and the first menu of this method
		// waits for it.
		await waitUntil(() => this.layout?.preview?.scene);
		this.updateMenu();
	}

	/** Another scene, or other settings of the project. */
	override componentDidUpdate() {
		lookForUnsavedWork();
	}

	/** Opens a project in this window, with its last scene. */
	async openProject(absolutePath: string): Promise<void> {
		// The application's folder comes by a message of its own, so a request to open a project
		// can be here before it.
		await waitUntil(() => this.layout?.preview?.scene && this.path);

		// With forward slashes only, "C:\games\demo" becomes "C:/games/demo".
		const projectPath = absolutePath.replace(/\\/g, "/");
		try {
			// Trust is settled before the path changes and anything loads. If this fails, the
			// configuration keeps its previous path. The path must be set before the notification,
			// because observers receive the configuration object itself.
			await announceTrust(paths.dirname(projectPath));
			projectConfiguration.path = projectPath;
			void removeAgentData(projectPath);
			onProjectConfigurationChangedObservable.notify(projectConfiguration);
			await loadProject(this, projectPath);
			// A scene window opens the same project file, but only a project window puts it on the
			// dashboard.
			if (this.props.editedScenePath === undefined) {
				listOnDashboard(projectPath);
			}
		} finally {
			// Rendering is switched on after a failed load, too. The error still reaches the
			// caller.
			this.layout.preview.setRenderScene(true);
		}
		// Reached only after a successful load, and not awaited: the project counts as open
		// meanwhile, and a failure becomes a line in the console.
		clearInterruptedImports(projectPath, getProviders()).catch((error) =>
			this.layout.console.error(`What an interrupted import has left can't be removed: ${reasonOf(error)}`),
		);
	}

	/** The agent keeps working in a hidden panel. */
	setAssistantOpen(assistantOpen: boolean): void {
		// Hiding is allowed even when experimental features are off, so a panel that was open when
		// they were disabled can still be closed.
		if (assistantOpen === this.state.assistantOpen || (assistantOpen && !this.state.enableExperimentalFeatures)) {
			return;
		}
		if (assistantOpen) {
			sendToMainProcess("main:usage-hook", "AI assistant opened");
		}
		// The callback runs once the new state is applied. Called directly after setState,
		// updateMenu could still compute its options from the old one.
		this.setState({ assistantOpen }, () => {
			this.updateMenu();
			if (assistantOpen) {
				// One frame later, when the panel has been shown. The layout may have no
				// assistant, hence the optional call.
				requestAnimationFrame(() => this.layout.assistant?.focus());
			} else if (isPanelInScope("assistant")) {
				// Hiding the panel moves the keyboard to the scene only if the panel had it; a
				// user who is typing elsewhere isn't interrupted.
				giveKeyboardToScene();
			}
		});
	}

	updateMenu(): void {
		sendToMainProcess("main:menu-options", getNativeMenuOptions(this));
	}

	close(): void {
		currentWindow.close();
	}

	quitApp(): void {
		application.quit();
	}

	private _answerCommands() {
		onEditorMessage("editor:command", (id) => runCommand(this, id));
		onEditorMessage("editor:application-path", (folder) => {
			this.path = folder.replace(/\\/g, "/");
		});
		onEditorMessage("editor:open-project", async (projectFile) => {
			try {
				await this.openProject(paths.normalize(projectFile));
			} catch (error) {
				// openProject passes its errors on, and nothing waits for this handler's promise,
				// so they have to be shown here.
				showAlert("Can't open the project", reasonOf(error));
			}
		});
		onEditorMessage("editor:outside-link", (path, target, isRead) => {
			const rule = isRead ? "" : " It is not read before you trust the project and open it again.";
			this.layout.console.warn(`${path} is a link that leads out of the project, to ${target}.${rule}`);
		});
		onEditorMessage("editor:problem", (text) => this.layout.console.error(text));
		onWindowMessage("window:alert", (title, message) => void showAlert(title, message));
		onEditorMessage("editor:confirm-closing", async (title, message) => {
			// The handler's result goes nowhere, so the answer travels back as a separate message
			// once the user has chosen.
			sendToMainProcess("main:answer-closing", await showConfirm(title, message, { confirmText: "Yes", cancelText: "No" }));
		});
	}
}

/** Mounts a project window's editor. */
export function createEditor(): void {
	// The path starts as null; "editor:open-project" supplies the project afterwards.
	createRoot(document.getElementById("korvale-editor-main-div")!).render(<Editor projectPath={null} />);
}
