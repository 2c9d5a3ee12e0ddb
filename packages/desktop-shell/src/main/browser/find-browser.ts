import { accessSync, constants } from "node:fs";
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

/** `KORVALE_CHROMIUM`, or the first known browser on the search path or at its usual path. */
export function findBrowser(): string {
	const folders = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
	const candidates = [
		process.env.KORVALE_CHROMIUM ?? "",
		...folders.flatMap((folder) => programs.map((name) => join(folder, name))),
		...(knownPaths[process.platform] ?? []),
	];
	const found = candidates.find((file) => file !== "" && canRun(file));
	if (!found) {
		throw new Error("No Chromium, Chrome or Edge was found. Install one, or name its program in KORVALE_CHROMIUM.");
	}
	return found;
}
