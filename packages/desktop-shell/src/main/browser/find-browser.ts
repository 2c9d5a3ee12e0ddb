import { accessSync, constants, existsSync, realpathSync } from "node:fs";
import { delimiter, join } from "node:path";

const programs = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];

const knownPaths: Partial<Record<NodeJS.Platform, string[]>> = {
	darwin: [
		"/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
		"/Applications/Chromium.app/Contents/MacOS/Chromium",
		"/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
	],
	win32: ["ProgramFiles", "ProgramFiles(x86)", "LocalAppData"].flatMap((variable) => {
		const folder = process.env[variable];
		return folder ? [join(folder, "Google/Chrome/Application/chrome.exe"), join(folder, "Microsoft/Edge/Application/msedge.exe")] : [];
	}),
};

function canRun(file: string): boolean {
	try {
		accessSync(file, constants.X_OK);
		return true;
	} catch {
		return false;
	}
}

/** `KORVALE_CHROMIUM`, or all known browsers on the search path and at their usual paths. */
export function findBrowsers(): string[] {
	const { KORVALE_CHROMIUM, PATH = "" } = process.env;
	if (KORVALE_CHROMIUM && canRun(KORVALE_CHROMIUM)) {
		return [KORVALE_CHROMIUM];
	}
	const folders = PATH.split(delimiter).filter(Boolean);
	const candidates = [...folders.flatMap((folder) => programs.map((name) => join(folder, name))), ...(knownPaths[process.platform] ?? [])];
	const found = candidates.filter(canRun);
	if (found.length === 0) {
		throw new Error(
			"No Chromium, Chrome or Edge was found. Install one, or name its program in KORVALE_CHROMIUM. One from Flatpak can't be used.",
		);
	}
	// Several names lead to one program.
	const realPaths = found.map((file) => realpathSync(file));
	return found.filter((_, index) => realPaths.indexOf(realPaths[index]!) === index);
}

export const findBrowser = (): string => findBrowsers()[0]!; // it has found one

/** A browser that came as a snap sees only its own part of the home folder. Ubuntu's package is one in disguise. */
export const isSnap = (program: string): boolean =>
	program.startsWith("/snap/") || (program === "/usr/bin/chromium-browser" && existsSync("/snap/bin/chromium"));
