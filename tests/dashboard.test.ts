/*
 * Follows the dashboard's list of projects through import, restart, opening, saving and removal.
 * Projects here are folders holding a nearly empty project file, and they enter the list through
 * the system's file dialog, which the test answers. The list lives in the page's localStorage, so
 * some tests stop and start the application to see what is kept, and others read the stored
 * entries directly. Windows found before a restart are gone after it and have to be fetched anew.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openDashboard } from "./support/application.ts";
import type { TestWindow } from "./support/window.ts";

/**
 * Reads the cards in page order without waiting for them, which is why most callers poll it.
 */
const cardNames = (dashboard: TestWindow) => dashboard.page.getByRole("article").getByRole("heading").allTextContents();

/**
 * The name may be a path: "disk/airport" makes both folders, and the card is then called
 * "airport", after the innermost one.
 */
function createProject({ application }: TestWindow, name: string): string {
	const folder = join(application.folder, "projects", name);
	mkdirSync(folder, { recursive: true });
	writeFileSync(join(folder, "project.kvleditor"), "{}");
	return join(folder, "project.kvleditor");
}

async function importProject(dashboard: TestWindow, projectFile: string): Promise<string> {
	// The answer has to be in place before the click opens the dialog. The result is the text of
	// the question, with which a caller can check how the dialog was asked for.
	const question = dashboard.application.dialogs.answerNext(projectFile);
	await dashboard.click("Import project");
	return question;
}

test("projects are imported, kept newest first, pruned and removed", async () => {
	let dashboard = await openDashboard();
	const { application } = dashboard;
	await dashboard.sees("No project found.");

	const harbour = createProject(dashboard, "harbour");
	const question = await importProject(dashboard, harbour);
	expect(question).toContain("--title=Open Project");
	// Brackets let each letter match in either case. The check covers the start of the pattern and
	// accepts whatever follows.
	expect(question).toContain("--file-filter=Korvale Editor Project File | *.[kK][vV][lL]");
	await importProject(dashboard, createProject(dashboard, "crane"));
	await importProject(dashboard, createProject(dashboard, "museum"));
	// On a disk that isn't there at the next start: its project stays in the list.
	await importProject(dashboard, createProject(dashboard, "disk/airport"));
	await expect.poll(() => cardNames(dashboard)).toEqual(["airport", "museum", "crane", "harbour"]);
	// The projects are what this window is for: its head leaves them the space.
	expect((await dashboard.page.getByRole("article").first().boundingBox())!.y).toBeLessThanOrEqual(160);
	await dashboard.screenshot("dashboard-cards");

	// A second import of the same file has to end in a message, with the list still at four cards.
	await importProject(dashboard, harbour);
	await dashboard.sees("Project already exists");
	await dashboard.click("Continue");
	expect(await cardNames(dashboard)).toHaveLength(4);

	await application.stop();
	// Both projects are gone at the next start, but differently: for crane the surrounding
	// "projects" folder still exists, so it counts as deleted, while for airport the "disk" folder
	// around it is gone as well, so it counts as out of reach and keeps its card.
	rmSync(join(application.folder, "projects/disk"), { recursive: true });
	rmSync(join(application.folder, "projects/crane"), { recursive: true });
	await application.start();
	dashboard = await application.window("dashboard");
	await expect.poll(() => cardNames(dashboard)).toEqual(["airport", "museum", "harbour"]);
	await dashboard.choose("airport", "Remove");
	await dashboard.click("Continue");

	// Cancel comes first: the second removal can find the card only if the first left it there.
	await dashboard.choose("museum", "Remove");
	await dashboard.click("Cancel");
	await dashboard.choose("museum", "Remove");
	await dashboard.click("Continue");
	await expect.poll(() => cardNames(dashboard)).toEqual(["harbour"]);
	const stored = await dashboard.page.evaluate(() => localStorage.getItem("korvale-editor-dashboard-projects"));
	// Arrays must have equal length in toMatchObject, so this also proves that no removed project
	// stays in the storage.
	expect(JSON.parse(stored!)).toMatchObject([{ absolutePath: harbour }]);
});

test("the preference to close the dashboard is kept after a restart and obeyed", async () => {
	let dashboard = await openDashboard();
	const { application } = dashboard;
	await importProject(dashboard, createProject(dashboard, "harbour"));
	await dashboard.click("Preferences");
	await dashboard.click("Close dashboard on project open");
	await dashboard.click("Close");

	await application.stop();
	await application.start();
	dashboard = await application.window("dashboard");
	await dashboard.click("Preferences");
	await expect.poll(() => dashboard.page.getByRole("switch").isChecked()).toBe(true);
	await dashboard.keys("Escape");

	const broken = createProject(dashboard, "broken");
	// Half a JSON object can't be parsed, so opening this project fails. The dashboard has to stay
	// despite the preference, or the user would be left without a window.
	writeFileSync(broken, "{");
	await importProject(dashboard, broken);
	const alert = application.dialogs.answerNext(true);
	await dashboard.doubleClick("broken");
	expect(await alert).toContain("can't be opened");
	await dashboard.sees("harbour");

	await dashboard.doubleClick("harbour");
	await application.window("editor");
	// The dashboard may close a little after the editor appears, hence the poll.
	await expect.poll(() => application.pages("dashboard")).toHaveLength(0);
});

test("a card rests while its project is open; the application ends with its last window", async () => {
	const dashboard = await openDashboard();
	const projectFile = createProject(dashboard, "harbour");
	await importProject(dashboard, projectFile);
	await dashboard.choose("harbour", "Open");
	const editor = await dashboard.application.editor(projectFile);
	// Hidden elements are included so that the card can be found even while inert takes it out of
	// the accessibility tree.
	const card = dashboard.page.getByRole("article", { includeHidden: true });
	// An attribute without a value reads as an empty string, so only the comparison with null
	// tells whether it is set.
	await expect.poll(() => card.getAttribute("inert")).not.toBeNull();
	await editor.close();
	await expect.poll(() => card.getAttribute("inert")).toBeNull();

	await dashboard.close();
	expect(await dashboard.application.ended()).toBe(0);
});

test("a saved project comes first, with a small picture of its scene", async () => {
	const dashboard = await openDashboard();
	const projectFile = dashboard.application.copyFixture("every-kind");
	await importProject(dashboard, projectFile);
	await importProject(dashboard, createProject(dashboard, "harbour"));
	await expect.poll(() => cardNames(dashboard)).toEqual(["harbour", "every-kind"]);
	await dashboard.page.getByRole("article", { name: "every-kind" }).press("Enter");
	const editor = await dashboard.application.editor(projectFile);
	await editor.sees("Scene loaded and editor is ready.");
	await editor.save();
	// The save alone moves the project up: before it, harbour was first as the later import.
	await expect.poll(() => cardNames(dashboard)).toEqual(["every-kind", "harbour"]);
	const image = dashboard.page.getByRole("article", { includeHidden: true }).first().locator("img");
	const [width, height, colors] = await image.evaluate(async (image: HTMLImageElement) => {
		// Without this wait the canvas could be drawn before the picture's pixels are ready.
		await image.decode();
		const canvas = new OffscreenCanvas(64, 64);
		const context = canvas.getContext("2d")!;
		context.drawImage(image, 0, 0, 64, 64);
		// Seen as 32-bit numbers, each of the 4096 pixels is one value, so the set's size is the
		// number of different colours. A blank picture would give 1.
		const pixels = new Uint32Array(context.getImageData(0, 0, 64, 64).data.buffer);
		return [image.naturalWidth, image.naturalHeight, new Set(pixels).size] as const;
	});
	expect([width, height]).toEqual([512, 512]);
	expect(colors).toBeGreaterThan(5);

	const readEntry = (): Promise<{ updatedAt: string; preview: string }> =>
		editor.page.evaluate((path) => {
			const entries: { absolutePath: string }[] = JSON.parse(localStorage.getItem("korvale-editor-dashboard-projects")!);
			return entries.find(({ absolutePath }) => absolutePath === path) as never;
		}, projectFile);
	const before = await readEntry();
	await editor.select("Sphere");
	await editor.click("Toggle position gizmo");
	await editor.save();
	// The new time shows that the second save has reached the list; comparing pictures earlier
	// would compare the old one with itself.
	await expect.poll(async () => (await readEntry()).updatedAt).not.toBe(before.updatedAt);
	// Comparing first and expecting true keeps two long picture strings out of the failure
	// message.
	expect((await readEntry()).preview === before.preview, "handles and outlines show in the picture").toBe(true);
});

test("a missing Node.js is told, with the way to get it", async () => {
	// This shell exits with a failure and prints nothing, so a search for Node.js that goes
	// through it finds none.
	const dashboard = await openDashboard({ env: { SHELL: "/bin/false" } });
	await dashboard.sees("Node.js was not found on your system.");
	await dashboard.click("Continue");
	await dashboard.sees("No project found.");
});
