import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { windowsProgram } from "../services/dialog-programs.ts";
import type { Devtools } from "./devtools.ts";
import { isSnap } from "./find-browser.ts";

export interface StartFailure {
	reason: string;
	/** It may start without one. */
	lacksSandbox: boolean;
}

/** Milliseconds after which a first page that is missing is asked for. */
const usualWait = 2000;

/**
 * Where a policy forbids developer tools, pages never come, and the browser only says so when it is asked for one. Fails with its
 * answer.
 */
export async function awaitFirstPage(devtools: Pick<Devtools, "send">, firstPage: Promise<unknown>, wait = usualWait): Promise<void> {
	const isThere = firstPage.then(() => true);
	while (!(await Promise.race([isThere, setTimeout(wait, false)]))) {
		const { targetInfos } = await devtools.send<{ targetInfos: { targetId: string; type: string; attached: boolean }[] }>(
			"Target.getTargets",
		);
		const page = targetInfos.find(({ type, attached }) => type === "page" && !attached);
		if (page) {
			await devtools.send("Target.attachToTarget", { targetId: page.targetId, flatten: true });
		}
	}
}

/**
 * On Windows, a policy can replace the profile's folder by the user's own. Pages that he opens would then close with the application.
 * Fails in that case.
 */
export function requireOwnProfile(program: string, profileFolder: string): void {
	if (process.platform !== "win32" || existsSync(join(profileFolder, "lockfile"))) {
		return;
	}
	const maker = /edge/i.test(program) ? "Microsoft\\Edge" : "Google\\Chrome";
	const isSet = (root: string) =>
		spawnSync(windowsProgram("reg.exe"), ["query", `${root}\\SOFTWARE\\Policies\\${maker}`, "/v", "UserDataDir"]).status === 0;
	if (isSet("HKLM") || isSet("HKCU")) {
		throw new Error(
			'The administrator of this computer has it share one profile (policy "UserDataDir"), and this application needs its own.',
		);
	}
}

/** Whether this process belongs to a snap, as in the terminal of an editor that is one. */
function isInSnap(): boolean {
	try {
		return readFileSync("/proc/self/attr/current", "utf8").startsWith("snap.");
	} catch {
		return false;
	}
}

/** By a policy. The browser then shows its window, but doesn't listen. `printed`: its own last lines. */
export const isClosedToOthers = (printed: string) => /remote debugging is disallowed/i.test(printed);

export function explainFailure(program: string, error: string, printed: string): StartFailure {
	const explain = () => {
		if (isClosedToOthers(printed)) {
			return 'The administrator of this computer forbids its remote debugging (policy "RemoteDebuggingAllowed"), which this application needs.';
		}
		if (/Target\.attachToTarget: Not allowed/.test(error)) {
			return 'The administrator of this computer forbids its developer tools (policy "DeveloperToolsAvailability"), which this application needs. They can be allowed for korvale-editor.localhost alone (policy "DeveloperToolsAvailabilityAllowlist").';
		}
		if (isSnap(program) && isInSnap()) {
			return "It is a snap, and can't hear programs of another one. Start from a terminal outside of that snap and with a Node.js that isn't one, or install Google Chrome.";
		}
		return [error, ...printed.trim().split("\n").slice(-3)].filter(Boolean).join("\n");
	};
	return { reason: `${program} can't be used. ${explain()}`, lacksSandbox: /No usable sandbox/i.test(printed) };
}
