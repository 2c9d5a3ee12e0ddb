import { profileKey } from "./local-keys.ts";
import { projectsKey } from "./project.ts";

// Settings of the user, shared by all windows and kept between runs. If the storage is missing, full or damaged, reads return the
// default, and nothing else fails.

const keys = {
	experimentalFeatures: "editor-experimental-features",
	closeDashboard: "korvale-editor-close-dashboard-on-project-open",
	compressedTexturesCliPath: "editor-compressed-textures-cli-path",
	terminal: "korvale-editor-terminal",
	theme: "editor-theme",
	assistantAgent: "korvale-editor-assistant-agent",
	assistantPath: (agent: string) => `korvale-editor-assistant-${agent}-path`,
};

/** One project of the dashboard's list. */
export interface DashboardProjectEntry {
	/** Absolute path of the project file; it identifies the entry. */
	absolutePath: string;
	createdAt: Date;
	updatedAt: Date;
	/** Thumbnail of the scene, as a data URL. */
	preview?: string;
}

function tryRead(key: string): string | null {
	try {
		return localStorage.getItem(key);
	} catch {
		return null;
	}
}

function tryWrite(key: string, value: string | null | undefined) {
	try {
		if (value) {
			localStorage.setItem(key, value);
		} else {
			localStorage.removeItem(key);
		}
	} catch {
		// If the setting can't be stored, it still applies to this window.
	}
}

type StoredEntry = Omit<DashboardProjectEntry, "createdAt" | "updatedAt"> & { createdAt: string; updatedAt: string };

/** An invalid date counts as the oldest one, since it can't be written or compared. */
const readDate = (text: string) => new Date(Date.parse(text) || 0);

function readEntry(stored: StoredEntry): DashboardProjectEntry {
	return { ...stored, createdAt: readDate(stored.createdAt), updatedAt: readDate(stored.updatedAt) };
}

/** The known projects, last updated first. */
export function tryGetProjectsFromLocalStorage(): DashboardProjectEntry[] {
	try {
		const stored: unknown = JSON.parse(localStorage.getItem(projectsKey) ?? "[]");
		return (
			(stored as StoredEntry[])
				.filter((entry) => typeof entry?.absolutePath === "string")
				.map(readEntry)
				.sort((a, b) => b.updatedAt.getTime() - a.updatedAt.getTime())
				// Two computers can have changed the same one.
				.filter(({ absolutePath }, index, all) => all.findIndex((other) => other.absolutePath === absolutePath) === index)
		);
	} catch {
		return [];
	}
}

/** Writes the whole list. False when the store refused it; the old list then stays. */
export function trySetProjectsInLocalStorage(projects: DashboardProjectEntry[]): boolean {
	try {
		localStorage.setItem(projectsKey, JSON.stringify(projects));
		return true;
	} catch (error) {
		console.error("Failed to store the project list.", error);
		return false;
	}
}

/** Adds a project, in place of one that was there before. False when the store refused it. */
export function tryAddProjectToLocalStorage(absolutePath: string): boolean {
	const now = new Date();
	const others = tryGetProjectsFromLocalStorage().filter((project) => project.absolutePath !== absolutePath);
	const added = trySetProjectsInLocalStorage([...others, { absolutePath, createdAt: now, updatedAt: now }]);
	if (!added) {
		console.error("Failed to import project.");
	}
	return added;
}

export const tryGetExperimentalFeaturesEnabledFromLocalStorage = () => tryRead(keys.experimentalFeatures) === "true";
export const trySetExperimentalFeaturesEnabledInLocalStorage = (enabled: boolean) => tryWrite(keys.experimentalFeatures, String(enabled));

export const tryGetCloseDashboardOnProjectOpenFromLocalStorage = () => tryRead(keys.closeDashboard) === "true";
export const trySetCloseDashboardOnProjectOpenInLocalStorage = (enabled: boolean) => tryWrite(keys.closeDashboard, String(enabled));

/** Where PVRTexTool is on this computer. */
export const getCompressedTexturesCliPath = () => tryRead(keys.compressedTexturesCliPath) || null;
export const setCompressedTexturesCliPath = (path: string) => tryWrite(keys.compressedTexturesCliPath, path);

/** "Automatic", or the path of the shell that terminals run on Windows. */
export const tryGetTerminalFromLocalStorage = () => tryRead(keys.terminal);
export const trySetTerminalInLocalStorage = (terminalPath: string) => tryWrite(keys.terminal, terminalPath);

export const tryGetAssistantAgentFromLocalStorage = () => tryRead(keys.assistantAgent) || null;
export const trySetAssistantAgentInLocalStorage = (agent: string) => tryWrite(keys.assistantAgent, agent);

export const tryGetAssistantExecutablePathFromLocalStorage = (agent: string) => tryRead(keys.assistantPath(agent)) || null;
export const trySetAssistantExecutablePathInLocalStorage = (agent: string, path?: string | null) =>
	tryWrite(keys.assistantPath(agent), path);

export const trySetThemeInLocalStorage = (theme: "dark" | "light") => tryWrite(keys.theme, theme);

const ownProfile = crypto.randomUUID();

/** Distinguishes applications that run side by side with separate settings. */
export function getProfileId(): string {
	const known = tryRead(profileKey);
	if (known) {
		return known;
	}
	tryWrite(profileKey, ownProfile);
	return ownProfile;
}
