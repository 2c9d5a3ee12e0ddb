import { expect, test, vi } from "vitest";
import { ProjectRun } from "./project-run.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let answer: (isTrusted: boolean) => void = () => {};
vi.mock("../../project/load/trust.ts", () => ({ askForTrust: () => new Promise<boolean>((resolve) => (answer = resolve)) }));

test("a project that leaves the dashboard while its user is asked for trust isn't started", async () => {
	const showProgress = vi.fn(() => ({ setMessage() {}, setProcess() {}, end() {} }));
	const run = new ProjectRun("/game/project.kvleditor", () => {}, showProgress);
	const start = run.start();
	run.dispose();
	answer(true);
	await start;
	expect(showProgress).not.toHaveBeenCalled();
});
