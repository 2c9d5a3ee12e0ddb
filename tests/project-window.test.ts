/*
 * Starts the application in various ways and checks which windows appear, what they ask and when
 * they go. A test either takes a ready window from the fixture or builds its own application, so
 * that it can prepare files, arguments or environment before the start. System dialogs are
 * answered by promises made before the action that raises them; each resolves with what the dialog
 * was asked to show. Counting the pages of a kind proves that no window was opened or left over.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openFixture, TestApplication } from "./support/application.ts";

test("a project opens behind a splash in a window with its folder's name, and closes after a question", async () => {
	const editor = await openFixture("empty");
	const { application, page } = editor;
	await editor.sees("Graph");
	expect(await page.title()).toBe("empty");
	expect(new URL(page.url()).search).toBe("?isWebGPU=false");
	await expect.poll(() => application.pages("splash")).toHaveLength(0);
	expect(application.pages("dashboard")).toHaveLength(0);

	// A refused close must leave the window working, hence the second look for the graph.
	await editor.close({ confirm: false });
	await editor.sees("Graph");
	// The answer has to be ready before the click, because the question comes as a result of it.
	const question = application.dialogs.answerNext(true);
	await editor.click("Close");
	expect(await question).toContain("Are you sure you want to close the window?");
	const dashboard = await application.window("dashboard");
	// It was opened from the command line, and is listed from now on.
	await dashboard.page.getByRole("article", { name: "empty" }).waitFor();
	expect(application.pages("editor")).toHaveLength(0);
});

test("where the system can't show dialogs, the pages do", async () => {
	const application = new TestApplication();
	const broken = join(application.folder, "broken.kvleditor");
	writeFileSync(broken, "{ broken");
	// The real dialog program, if there is one at all, finds no display.
	await application.start({ args: [broken], env: { PATH: process.env.PATH! } });
	const dashboard = await application.window("dashboard");
	// The button is looked up inside the alert, so that one of the same name on the page behind
	// isn't pressed.
	const closeAlert = () => dashboard.click(dashboard.page.getByRole("alertdialog").getByRole("button"));
	await dashboard.sees("can't be opened");
	await closeAlert();
	await dashboard.click("Import project");
	await dashboard.sees("No dialog can be shown");
	await closeAlert();

	const projectFile = application.copyFixture("empty");
	await application.startAgain({ args: [projectFile] });
	const editor = await application.editor(projectFile);
	await editor.click("Close");
	await editor.sees("Are you sure you want to close the window?");
	await editor.click("No");
	// The first question must be gone before Close is clicked again, or the next answer could land
	// in the old dialog.
	await editor.page.getByRole("alertdialog").waitFor({ state: "hidden" });
	await editor.click("Close");
	await editor.click("Yes");
	await expect.poll(() => application.pages("editor")).toHaveLength(0);
});

test("a reloaded page gets its project and the application's folder again", async () => {
	const editor = await openFixture("empty");
	await editor.sees("Graph");
	await editor.page.reload();
	// The question names the project, and the viewport has a scene only once it knows the application's folder.
	await editor.sees('Do you trust the project "empty"?');
	await editor.page.getByText("Clustered Light Container").waitFor();
	// The question comes by itself. What the user types meanwhile is no answer.
	await editor.keys("Enter", "Space");
	await editor.sees('Do you trust the project "empty"?');
});

test("a second start hands its project to the running instance, which shares its settings between windows", async () => {
	const first = await openFixture("empty");
	const { application } = first;
	await first.sees("Graph");
	// Written in the first window and read in the second at the end of the test, which shows that
	// both use one storage.
	await first.page.evaluate(() => localStorage.setItem("shared", "yes"));

	await first.click("Minimize");
	await expect.poll(() => first.state()).toBe("minimized");
	// Without a project the second start ends with 0 and brings the minimized window back instead
	// of adding one.
	expect(await application.startAgain()).toBe(0);
	await expect.poll(() => first.state()).not.toBe("minimized");
	expect(application.pages("editor")).toHaveLength(1);

	// As on a desktop.
	const link = join(application.folder, "link.kvleditor");
	// The link has another path but leads to the same file, so it has to find the window already
	// open rather than open a second one.
	symlinkSync(first.projectFile, link);
	await first.click("Minimize");
	await expect.poll(() => first.state()).toBe("minimized");
	expect(await application.startAgain({ args: [link] })).toBe(0);
	await expect.poll(() => first.state()).not.toBe("minimized");
	expect(application.pages("editor")).toHaveLength(1);

	const other = join(application.folder, "other.kvleditor");
	writeFileSync(other, '{ "isWebGPU": true }');
	// The flag stands before the project and mustn't be taken for it. The project is given by its
	// bare file name, not by a full path.
	expect(await application.startAgain({ args: ["--flag", "other.kvleditor"] })).toBe(0);
	await expect.poll(() => application.pages("editor").length).toBe(2);
	const second = await application.window("editor");
	// The setting in the project file reaches the page by its address. The first window's project
	// had false there, so this also proves that the newer window was picked.
	expect(second.page.url()).toContain("isWebGPU=true");
	expect(await second.page.evaluate(() => localStorage.getItem("shared"))).toBe("yes");
});

test("an unreadable project file is named in an alert, and the dashboard shows", async () => {
	const application = new TestApplication();
	const file = join(application.folder, "broken.kvleditor");
	writeFileSync(file, "{ broken");
	// The alert comes up during the start, so its answer is prepared before it.
	const alert = application.dialogs.answerNext(true);
	await application.start({ args: [file] });
	expect(await alert).toContain(`The project ${file} can't be opened`);
	const dashboard = await application.window("dashboard");
	await dashboard.sees("Projects");

	// Once its content is valid, the same path opens: the earlier failure isn't held against it.
	writeFileSync(file, "{}");
	await application.startAgain({ args: [file] });
	await application.window("editor");
});

test("where the browser can't draw, a project's window says why it stays empty", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	// The flag switches off the browser's 3D interfaces, WebGL among them.
	await application.start({ args: [projectFile], env: { KORVALE_CHROMIUM_FLAGS: "--disable-3d-apis" } });
	const editor = await application.window("editor");
	await editor.page
		.getByRole("alertdialog")
		.getByText(/WebGL 2 isn't available.*Update the graphics driver/)
		.waitFor();
});

test("quitting asks window after window and stops at the first refusal", async () => {
	const first = await openFixture("empty");
	const { application } = first;
	// A file called project.kvleditor would make a poor title; the window is named after the
	// folder, "harbour".
	mkdirSync(join(application.folder, "harbour"));
	const other = join(application.folder, "harbour/project.kvleditor");
	writeFileSync(other, "{}");
	await application.startAgain({ args: [other] });
	await expect.poll(() => application.pages("editor").length).toBe(2);
	const second = await application.window("editor");
	await expect.poll(() => second.page.title()).toBe("harbour");

	// Two answers for two windows: the first one asked closes, the second refuses, so one editor
	// of two is left and no dashboard takes the place of the closed one.
	const answers = [application.dialogs.answerNext(true), application.dialogs.answerNext(false)];
	await second.keys("Control+Q");
	await Promise.all(answers);
	await expect.poll(() => application.pages("editor")).toHaveLength(1);
	expect(application.pages("dashboard")).toHaveLength(0);

	let isAsked = false;
	// Not awaited, because the keys that bring up the question are pressed in the poll below.
	void application.dialogs.answerNext(true).then(() => {
		isAsked = true;
	});
	const last = await application.window("editor");
	// The refusal may still be on its way to the application; until it arrives it holds for this attempt, too.
	await expect
		.poll(
			async () => {
				// Once the question has come, the keys aren't pressed again: the window may
				// already be closing.
				if (!isAsked) {
					await last.keys("Control+Q");
				}
				return isAsked;
			},
			{ interval: 300 },
		)
		.toBe(true);
	// With the last window's consent the application itself ends, and with code 0.
	expect(await application.ended()).toBe(0);
});
