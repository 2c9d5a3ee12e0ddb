/*
 * Draws the page of the dashboard window and holds its state: the projects, which of them are
 * open, which dialog is showing and one preference. Projects and preference are kept in local
 * storage, and changes are written there before the state follows. Messages and storage events
 * lead to the same methods and state as the page's own buttons. On mounting, the listeners are
 * registered first, then two checks start in the background, and after a short wait the window is
 * reported as ready.
 */
import { application, currentWindow, files, paths, system } from "desktop-shell/page";
import { Settings } from "lucide-react";
import { Component, lazy, type ReactNode, Suspense } from "react";
import { createRoot } from "react-dom/client";
import icon from "../../assets/icon.svg";
import { openSingleFileDialog } from "../tools/dialog.ts";
import {
	type DashboardProjectEntry,
	tryGetCloseDashboardOnProjectOpenFromLocalStorage,
	tryGetProjectsFromLocalStorage,
	trySetCloseDashboardOnProjectOpenInLocalStorage,
	trySetProjectsInLocalStorage,
} from "../tools/local-storage.ts";
import { projectsKey } from "../tools/project.ts";
import { followProjectLink } from "../tools/project-link.ts";
import { onWindowMessage } from "../tools/window-messages.ts";
import { Button } from "../ui/button.tsx";
import { Separator } from "../ui/separator.tsx";
import { addProject } from "./add-project.ts";
import { DashboardWindowControls } from "./window-controls.tsx";

// The page of the dashboard window: a list of the known projects, the newest first.

// Loaded after the first frame, which doesn't need it.
const ProjectList = lazy(() => import("./list.tsx"));
const DashboardPreferences = lazy(() => import("./preferences.tsx"));
const DashboardCreateProjectDialog = lazy(() => import("./create-project/dialog.tsx"));
/**
 * `lazy` needs a module with a default export, but the toaster is exported by name, so it is
 * wrapped.
 */
const Toaster = lazy(async () => ({ default: (await import("../ui/toaster.tsx")).Toaster }));
/**
 * Loads the module at the first call; later calls get the same module again.
 */
const dialogs = () => import("../ui/show-dialog.tsx");

/** Where users can download the script runtime with which projects are built. */
const runtimeDownloadPage = "https://nodejs.org/en/download";

/**
 * The page has to contain this element: the `!` only satisfies the type checker, and `createRoot`
 * throws on null.
 */
export function createDashboard(): void {
	createRoot(document.getElementById("korvale-editor-main-div")!).render(<Dashboard />);
}

interface DashboardState {
	/** Project files that are open in editor windows. */
	openedProjects: string[];
	projects: DashboardProjectEntry[];
	preferencesOpen: boolean;
	createProjectOpen: boolean;
	closeDashboardOnProjectOpen: boolean;
}

export class Dashboard extends Component<object, DashboardState> {
	/**
	 * Storage is read synchronously, so the first render already has the projects, and
	 * `_pruneProjects` finds them in the state when the page mounts.
	 */
	override state: DashboardState = {
		openedProjects: [],
		projects: tryGetProjectsFromLocalStorage(),
		preferencesOpen: false,
		createProjectOpen: false,
		closeDashboardOnProjectOpen: tryGetCloseDashboardOnProjectOpenFromLocalStorage(),
	};

	private _stopListening: (() => void)[] = [];

	override async componentDidMount(): Promise<void> {
		// Registered before anything is awaited, so the listeners are in place when the window is
		// reported as ready, and an unmount during the wait finds them to stop.
		this._stopListening = [
			onWindowMessage("dashboard:import-project", () => this._handleImportProject()),
			onWindowMessage("dashboard:new-project", () => this.setState({ createProjectOpen: true })),
			onWindowMessage("window:alert", async (title, message) => void (await dialogs()).showAlert(title, message)),
			onWindowMessage("projects:opened", (openedProjects) => this.setState({ openedProjects })),
			onWindowMessage("dashboard:projects-changed", () => this._readProjects()),
			this._followStore(),
		];
		// Neither check is awaited, so slow disks or programs don't delay the window. Their errors
		// end in the console instead of as unhandled rejections.
		this._checkSystemAvailabilities().catch(console.error);
		this._pruneProjects().catch(console.error);

		await new Promise((resolve) => setTimeout(resolve, 150));
		currentWindow.ready("dashboard");
	}

	/** Another window's changes can arrive here later than its message. */
	private _followStore(): () => void {
		// Browsers send this event only to the other windows that share the storage, not to the
		// one that wrote. That is why this page reads the projects again itself after its own
		// changes.
		const read = ({ key }: StorageEvent) => key === projectsKey && this._readProjects();
		window.addEventListener("storage", read);
		return () => window.removeEventListener("storage", read);
	}

	override componentWillUnmount(): void {
		for (const stop of this._stopListening) {
			stop();
		}
	}

	override render(): ReactNode {
		const { projects, openedProjects, closeDashboardOnProjectOpen, preferencesOpen, createProjectOpen } = this.state;
		// Both dialogs stay mounted and are shown through `open`, so their code is loaded after
		// the first render and not at the first click. They wait in a `Suspense` apart from the
		// list's, so neither holds back the other.
		return (
			<main className="flex h-screen select-none flex-col bg-background text-foreground">
				<DashboardWindowControls />
				<header className="flex items-end justify-between px-10 pt-9.5 pb-2 animate-in fade-in duration-500">
					<h1 className="text-2xl font-semibold tracking-tight">Dashboard</h1>
					<div className="flex flex-col items-center gap-1">
						<img src={icon} alt="" className="size-8" draggable={false} />
						<div className="text-xs text-muted-foreground">Korvale Editor v{application.version}</div>
					</div>
				</header>
				<div className="px-10 animate-in fade-in fill-mode-both delay-250 duration-500">
					<Separator />
				</div>
				<div className="flex items-center justify-between px-10 py-3 animate-in fade-in fill-mode-both delay-500 duration-500">
					<h2 className="text-lg font-medium">Projects</h2>
					<div className="flex gap-2">
						<Button variant="secondary" onClick={() => this._handleImportProject()}>
							Import project
						</Button>
						<Button onClick={() => this.setState({ createProjectOpen: true })}>Create project</Button>
					</div>
				</div>
				<div className="min-h-0 flex-1 overflow-y-auto py-1 pr-[30px] pl-10 [scrollbar-gutter:stable] animate-in fade-in fill-mode-both delay-750 duration-500">
					<Suspense>
						<ProjectList
							projects={projects}
							openedProjects={openedProjects}
							closeDashboardOnProjectOpen={closeDashboardOnProjectOpen}
							onRemove={(project) => this._tryRemoveProjectFromLocalStorage(project)}
						/>
					</Suspense>
				</div>
				<div className="mx-10 flex justify-end border-t py-2 animate-in fade-in fill-mode-both delay-1000 duration-500">
					<Button variant="ghost" size="icon" aria-label="Preferences" onClick={() => this.setState({ preferencesOpen: true })}>
						<Settings />
					</Button>
				</div>
				<Suspense>
					<DashboardPreferences
						open={preferencesOpen}
						closeDashboardOnProjectOpen={closeDashboardOnProjectOpen}
						onClose={() => this.setState({ preferencesOpen: false })}
						onCloseDashboardOnProjectOpenChanged={(enabled) => this._handleKeepDashboardChanged(enabled)}
					/>
					<DashboardCreateProjectDialog
						open={createProjectOpen}
						closeDashboardOnProjectOpen={closeDashboardOnProjectOpen}
						onClose={() => {
							this.setState({ createProjectOpen: false });
							// Runs when the dialog is cancelled too; the list is then simply read
							// again.
							this._readProjects();
						}}
					/>
					<Toaster />
				</Suspense>
			</main>
		);
	}

	/** Projects are built and run with Node.js; without it everything else still works. */
	private async _checkSystemAvailabilities(): Promise<void> {
		const tools = await import("../tools/process.ts");
		// Has to finish before `nodeJSAvailable` is read. The value is read through the module
		// object, because a copy taken before the check wouldn't follow a change.
		await tools.checkNodeJSAvailable();
		if (!tools.nodeJSAvailable) {
			(await dialogs()).showAlert(
				"Node.js not found",
				<div>
					Node.js was not found on your system.
					<br />
					Node.js is required to build and run projects. You can install Node.js following{" "}
					<button type="button" className="underline underline-offset-4" onClick={() => system.openUrl(runtimeDownloadPage)}>
						this link
					</button>
					.
				</div>,
				true,
			);
		}
	}

	private async _handleImportProject(): Promise<void> {
		const chosenPath = openSingleFileDialog({
			title: "Open Project",
			filters: [{ name: "Korvale Editor Project File", extensions: ["kvleditor"] }],
		});
		if (!chosenPath) {
			return;
		}
		// The comparison and the new entry both use the path returned here, not the chosen one, so
		// this has to come first.
		const absolutePath = await followProjectLink(chosenPath, files.realPath);
		// Asks storage and not the state, which may not have caught up with another window's
		// change yet.
		if (tryGetProjectsFromLocalStorage().some((project) => project.absolutePath === absolutePath)) {
			const { showAlert } = await dialogs();
			showAlert("Project already exists", "The project you are trying to import already exists in the dashboard.");
			return;
		}
		await addProject(absolutePath);
		this._readProjects();
	}

	private async _tryRemoveProjectFromLocalStorage({ absolutePath }: DashboardProjectEntry): Promise<void> {
		const { showConfirm } = await dialogs();
		// Only the entry in the dashboard goes; the project's files stay on the disk. The path is
		// kept rather than a position in the list, which can change while the question is open.
		if (await showConfirm("Remove project", "Are you sure you want to remove this project?")) {
			this._removeEntry(absolutePath);
		}
	}

	private _handleKeepDashboardChanged(enabled: boolean): void {
		trySetCloseDashboardOnProjectOpenInLocalStorage(enabled);
		// Reads the value back, so the switch shows what storage holds and not what was asked for.
		this.setState({ closeDashboardOnProjectOpen: tryGetCloseDashboardOnProjectOpenFromLocalStorage() });
	}

	private _readProjects(): void {
		this.setState({ projects: tryGetProjectsFromLocalStorage() });
	}

	/**
	 * Removes each project whose file is missing, as soon as its own check has finished. Where nothing lies beside the project either,
	 * its disk is probably not there, and the project stays.
	 */
	private async _pruneProjects(): Promise<void> {
		await Promise.all(
			this.state.projects.map(async ({ absolutePath }) => {
				// For "/media/disk/demo/project.kvleditor" this lists "/media/disk". A folder that
				// can't be listed counts as empty, which keeps the project. As a function it
				// touches the disk only if the project file is missing.
				const neighbours = () => files.list(paths.dirname(paths.dirname(absolutePath))).catch(() => []);
				if (!(await files.exists(absolutePath)) && (await neighbours()).length > 0) {
					this._removeEntry(absolutePath);
				}
			}),
		);
	}

	private _removeEntry(absolutePath: string): void {
		const others = (entries: DashboardProjectEntry[]) => entries.filter((entry) => entry.absolutePath !== absolutePath);
		// Storage is read afresh, so entries that were added since the state was set aren't lost.
		trySetProjectsInLocalStorage(others(tryGetProjectsFromLocalStorage()));
		// Builds on the latest state, because pruning can remove several projects in quick
		// succession: with A and C missing, the second removal must start from the list without A,
		// or A would come back.
		this.setState(({ projects }) => ({ projects: others(projects) }));
	}
}
