import { basename, dirname } from "node:path";
import { chooseFirstVersion, parseJson } from "desktop-shell/json";
import { followLinks, readRegularText, requireDriveLetter, type ShellWindow } from "desktop-shell/main";
import { followProjectLink } from "../tools/project-link.ts";
import { reasonOf } from "../tools/reason.ts";
import type { Application } from "./application.ts";
import { openDashboard } from "./dashboard.ts";
import { setupEditorMenu } from "./editor-menu.ts";
import { createEditorWindow } from "./windows/editor-window.ts";

/**
 * Resolves links to project files. An open project keeps the name under which it was opened: Windows and macOS take "Game" and "game"
 * for the same folder.
 */
export async function findProjectFile({ openedProjects }: Application, path: string): Promise<string> {
	const projectFile = await followProjectLink(path, followLinks);
	const toKey = (path: string) => (process.platform === "linux" ? path : path.toLowerCase());
	return openedProjects.find((opened) => toKey(opened) === toKey(projectFile)) ?? projectFile;
}

/** Opens a project in a new window, unless it is open already. Resolves once the window is shown. */
export async function openProject(application: Application, filePath: string): Promise<void> {
	const { shell, openedProjects, shownProjects } = application;
	if (openedProjects.includes(filePath)) {
		return;
	}
	openedProjects.push(filePath);
	announceProjects(application);
	setupEditorMenu(application);

	try {
		const { isWebGPU } = await readProjectFile(filePath);
		const window = await createEditorWindow(application, isWebGPU);
		if (!window) {
			throw new Error(`The window of ${filePath} closed before it could be shown.`);
		}
		shownProjects.set(window, filePath);
		await window.setProject(dirname(filePath));
		window.on("outside-link", (...link) => window.send("editor:outside-link", ...link));
		const getShown = () => shownProjects.get(window) ?? filePath;
		window.on("closed", () => closeProject(application, getShown()));
		if (window.closed) {
			// The user has closed the window before it was ready.
			closeProject(application, filePath);
			return;
		}
		window.on("focused", () => setupEditorMenu(application));
		window.setTitle(basename(dirname(filePath)));
		await window.maximize();

		const sendProject = () => {
			window.send("editor:open-project", getShown());
			window.send("editor:application-path", shell.options.applicationFolder);
		};
		sendProject();
		window.on("loaded", sendProject);
	} catch (error) {
		closeProject(application, filePath);
		const message = reasonOf(error);
		console.error(message);
		const title = "Project not opened";
		const askOtherwise = async () => {
			const window = (await application.dashboard) ?? application.editorWindows.at(-1);
			window?.send("window:alert", title, message);
			return 0;
		};
		await shell.showMessageBox({ kind: "error", title, message, buttons: ["OK"], askOtherwise });
	}
}

/** Shows another project in the same window, in a new page: nothing of the previous project may affect it. */
export async function replaceProject(application: Application, window: ShellWindow, filePath: string): Promise<void> {
	const { openedProjects, shownProjects } = application;
	const previous = shownProjects.get(window);
	application.openedProjects = openedProjects.map((path) => (path === previous ? filePath : path));
	shownProjects.set(window, filePath);
	await window.setProject(dirname(filePath));
	window.setTitle(basename(dirname(filePath)));
	announceProjects(application);
	await window.reload();
}

/** The user's yes holds for one project. By the time it comes, the window may show another. */
export async function trustProject({ shownProjects }: Application, window: ShellWindow, folder: string): Promise<void> {
	const shown = shownProjects.get(window);
	if (shown && (await followLinks(dirname(shown))) !== (await followLinks(folder))) {
		throw new Error(`${folder} is not open in this window.`);
	}
	await window.trustProject();
}

async function readProjectFile(filePath: string): Promise<{ isWebGPU: boolean }> {
	try {
		requireDriveLetter(filePath);
		const project = parseJson(chooseFirstVersion(await readRegularText(filePath)));
		if (typeof project !== "object" || project === null) {
			throw new Error("it is not a project file");
		}
		return { isWebGPU: "isWebGPU" in project && project.isWebGPU === true };
	} catch (error) {
		throw new Error(`The project ${filePath} can't be opened: ${reasonOf(error)}`);
	}
}

function closeProject(application: Application, filePath: string): void {
	application.openedProjects = application.openedProjects.filter((path) => path !== filePath);
	announceProjects(application);
	if (application.openedProjects.length === 0 && !application.shouldAppQuit) {
		openDashboard(application).catch(console.error);
	}
}

function announceProjects({ shell, openedProjects }: Application): void {
	shell.broadcast("projects:opened", openedProjects);
}
