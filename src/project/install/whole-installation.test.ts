import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clean, shell } from "../../../tests/support/file-shell.ts";
import { installWhole } from "./whole-installation.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let project = "";
beforeEach(async () => {
	project = await mkdtemp(join(tmpdir(), "installation-"));
});
afterEach(() => clean(project));

const unpacked = () => join(project, "node_modules/korvale.js");

/** As package managers do, it leaves alone what is there. */
const install = (content: string, code = 0) =>
	installWhole(project, async () => {
		if (!existsSync(unpacked())) {
			mkdirSync(join(project, "node_modules"), { recursive: true });
			writeFileSync(unpacked(), content);
		}
		return code;
	});

/** The window closes, and the browser releases its locks. */
async function cutOff(): Promise<void> {
	await new Promise<void>((resolve) => {
		void installWhole(project, () => {
			mkdirSync(join(project, "node_modules"), { recursive: true });
			writeFileSync(unpacked(), "half");
			resolve();
			return new Promise(() => {});
		});
	});
	shell.releaseLocks();
}

test("after an installation that was cut off, the next one doesn't take its packages for complete", async () => {
	await cutOff();
	// Without a network, there is nothing better.
	expect(await install("nothing", 1)).toBe(1);
	expect(readFileSync(unpacked(), "utf8")).toBe("half");
	await cutOff();
	expect(await install("whole")).toBe(0);
	expect(readFileSync(unpacked(), "utf8")).toBe("whole");
	expect(existsSync(join(project, ".kvleditor/node_modules"))).toBe(false);

	expect(await install("again")).toBe(0);
	expect(await install("again", 1)).toBe(1);
	expect(await install("again")).toBe(0);
	expect(readFileSync(unpacked(), "utf8")).toBe("whole");
});

test("the dashboard and the opened project install one after the other", async () => {
	const events: string[] = [];
	const run = (name: string) =>
		installWhole(project, async () => {
			events.push(name);
			await new Promise((resolve) => setTimeout(resolve, 20));
			events.push(name);
			return 0;
		});
	await Promise.all([run("dashboard"), run("project")]);
	expect([events[1], events[3]]).toEqual([events[0], events[2]]);
});
