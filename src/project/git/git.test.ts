import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { processes } from "../../../tests/support/file-shell.ts";
import { gitIn } from "../../../tests/support/git.ts";
import { project, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import { onConsoleLineObservable } from "../../tools/console-lines.ts";
import { runGit } from "./git.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../tools/project-trust.ts", () => ({ isProjectTrusted: async () => true }));

startWithSceneFolder();

function listen(): string[] {
	const lines: string[] = [];
	const observer = onConsoleLineObservable.add(({ text }) => void lines.push(text));
	onTestFinished(() => void onConsoleLineObservable.remove(observer));
	return lines;
}

test("a folder that git refuses is told once", async () => {
	const lines = listen();
	await mkdir(join(project(), ".git"));
	for (const _ of ["opened", "saved"]) {
		await expect(runGit(project(), ["status"])).rejects.toThrow("not a git repository");
	}
	expect(lines).toEqual([expect.stringMatching(/^Git doesn't help in this project.*not a git repository/)]);
});

test("a slow git is told, and a single question that it can't answer isn't", async () => {
	const lines = listen();
	gitIn(project(), "init", "-q");
	await expect(runGit(project(), ["show", "missing"])).rejects.toThrow("missing");
	expect(lines).toEqual([]);
	vi.spyOn(processes, "run").mockReturnValueOnce({ result: Promise.resolve({ code: 143, stdout: "", stderr: "" }) });
	await expect(runGit(project(), ["log"])).rejects.toThrow("143");
	expect(lines).toEqual([expect.stringContaining("more than 10 seconds")]);
});
