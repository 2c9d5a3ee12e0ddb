/*
 * Checks when copying a file from outside the project needs the user's consent, with real files
 * and links and a dialog that answers by itself. The cases run one after another against the same
 * remembered answers, so their order is part of the test.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { project, startWithSceneFolder } from "../../tests/support/scene-folder.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { requirePermission } from "./outside-files.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

const asked: string[] = [];
// Notes the folder named in the question and refuses any that mentions "private". Vitest hoists
// this mock above the imports, which works because `asked` is touched only once the dialog is
// called.
vi.mock("../ui/show-dialog.tsx", () => ({
	async showConfirm(_title: string, question: string) {
		asked.push(/from "(.*?)"/.exec(question)![1]!);
		return !question.includes("private");
	},
}));

startWithSceneFolder();

test("the user is asked once for each folder outside the project, wherever links lead", async () => {
	const home = project();
	const write = (name: string) => {
		mkdirSync(dirname(join(home, name)), { recursive: true });
		writeFileSync(join(home, name), "");
	};
	// Makes "game" the project folder. "game-2" starts with the same letters but lies outside, so
	// it must still lead to a question.
	projectConfiguration.path = join(home, "game/project.kvleditor");
	for (const name of ["game/own.png", "game-2/a.png", "kit/a.gltf", "kit/textures/b.png", "private/a.png", "private/b.png"]) {
		write(name);
	}
	symlinkSync(join(home, "private/a.png"), join(home, "game/link.png"));
	symlinkSync(join(home, "private/a.png"), join(home, "kit/link.png"));
	const isAllowed = async ([name, model]: [name: string, model?: string]) => {
		const questions = asked.length;
		const answer = await requirePermission(join(home, name), model && join(home, model)).then(
			() => true,
			() => false,
		);
		// Only folders asked about during this call are added. "game/link.png" leads to "private",
		// already refused for "kit/link.png", so its row ends after false.
		return [name, answer, ...asked.slice(questions).map((folder) => folder.replace(`${home}/`, ""))];
	};
	const cases: [name: string, model?: string][] = [
		["game/own.png"],
		["kit/a.gltf"],
		["kit/textures/b.png", "kit/a.gltf"],
		["kit/link.png", "kit/a.gltf"],
		["game/link.png"],
		["private/b.png"],
		["game-2/a.png"],
	];
	const answers = [];
	for (const given of cases) {
		answers.push(await isAllowed(given));
	}
	expect(answers).toEqual([
		["game/own.png", true],
		["kit/a.gltf", true, "kit"],
		["kit/textures/b.png", true],
		["kit/link.png", false, "private"],
		["game/link.png", false],
		["private/b.png", false],
		["game-2/a.png", true, "game-2"],
	]);
});
