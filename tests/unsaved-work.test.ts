/*
 * Drives the whole editor through its windows and files to see what becomes of unsaved work when a
 * window closes, a page crashes or an agent's scene is replaced under it. Each test opens an
 * application of its own, makes edits and reads the outcome from the window title, the dialogs or
 * the scene's files on disk. The mark ● in the title stands for unsaved edits, and undoing them
 * clears it. Files are read only after the window or scene has been left, because by then the save
 * must be complete. One test also covers which panel the keys belong to, since Delete in the wrong
 * one would cost an object.
 */
import { cpSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Locator } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { installAgent, startAgent, TestAgent } from "./support/agents.ts";
import { openFixture, TestApplication } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import type { TestWindow } from "./support/window.ts";

/**
 * The object has to be selected first, because the inspector's fields belong to the selection. The
 * rename is an edit that leaves the scene unsaved until something saves or undoes it.
 */
const rename = async (window: TestWindow, name: string, next: string) => {
	await window.select(name);
	await window.type(window.page.getByTestId("inspector").getByLabel("Name", { exact: true }).first(), next);
};

/**
 * Searches the files on disk, so it still works once the window is gone. The quotes around the
 * text keep "Ball" from matching a longer name such as "Ballroom".
 */
const hasFile = (window: TestWindow, text: string) => {
	const folder = join(window.projectFolder, "assets/main.scene/meshes");
	return readdirSync(folder).some((name) => readFileSync(join(folder, name), "utf8").includes(`"${text}"`));
};

test("a window with unsaved edits offers to save them before it closes, and one without asks as always", async () => {
	const editor = await openFixture("every-kind");
	const { application, page } = editor;
	const question = page.getByRole("alertdialog");
	await editor.sees("Scene loaded and editor is ready.");
	await expect.poll(() => page.title()).toBe("every-kind – main.scene");
	await rename(editor, "Sphere", "Ball");
	await expect.poll(() => page.title()).toBe("● every-kind – main.scene");
	await editor.click("Close");
	await editor.sees('Without saving, the changes to "main.scene" are lost.');
	await editor.screenshot("unsaved scene");
	await editor.click(question.getByRole("button", { name: "Cancel" }));
	await expect.poll(() => question.count()).toBe(0);

	await editor.keys("Control+z");
	await expect.poll(() => page.title()).toBe("every-kind – main.scene");
	// Undo has left nothing to save here. The window outlives this step, as the redo in the next
	// line needs it.
	await editor.close({ confirm: false });
	await editor.keys("Control+y");
	await editor.click("Close", question.getByRole("button", { name: "Save", exact: true }));
	// Waits until the page is gone, so that the file check below sees the finished save and not a
	// folder still being written.
	await expect.poll(() => application.pages("editor").length, { timeout: 20_000 }).toBe(0);
	expect(hasFile(editor, "Ball")).toBe(true);
});

test("a shot that was framed by flying a camera of the scene isn't lost without a question; the editor's own camera flies free", async () => {
	const editor = await openFixture("every-kind");
	const { page } = editor;
	await editor.sees("Scene loaded and editor is ready.");
	const canvas = page.getByTestId("preview").locator("canvas").first();
	// Drags from the middle of the canvas 60 pixels to the right. The box is measured anew on each
	// call, so a changed layout does no harm.
	const fly = async () => {
		const { x, y, width, height } = (await canvas.boundingBox())!;
		const middle = { x: x + width / 2, y: y + height / 2 };
		await editor.drag(middle, { x: middle.x + 60, y: middle.y });
	};
	const look = (camera: string) =>
		editor.click(page.getByRole("combobox", { name: "Camera" }), page.getByRole("option", { name: camera, exact: true }));
	// This first flight moves the editor's own camera. Had it counted as an edit, the single undo
	// further down would not clear the mark in the title.
	await fly();
	await look("Camera");
	await fly();
	await expect.poll(() => page.title()).toBe("● every-kind – main.scene");
	await editor.keys("Control+z");
	await expect.poll(() => page.title()).toBe("every-kind – main.scene");
	await fly();
	await editor.click("Close");
	await editor.sees('Without saving, the changes to "main.scene" are lost.');
	await editor.click(page.getByRole("alertdialog").getByRole("button", { name: "Save", exact: true }));
	await expect.poll(() => editor.application.pages("editor").length, { timeout: 20_000 }).toBe(0);
});

test("keys pressed in other panels leave the selected object of the scene alone, until one goes on there", async () => {
	const editor = await openFixture("every-kind");
	const { page } = editor;
	const graph = page.getByTestId("graph");
	const sphere = graph.getByRole("treeitem", { name: "Sphere", exact: true });
	const file = page.getByTestId("assets-browser").getByRole("option").first();
	await editor.select("Sphere");
	const getColour = (selected: Locator) => selected.evaluate((element) => getComputedStyle(element).backgroundColor);
	// The background of a selected row tells where the keys go. Sphere's colour is taken while the
	// tree has them and serves as the measure for the other rows.
	const meant = await getColour(sphere);
	for (const [tab, panel] of [
		["Marketplace", "marketplace"],
		["Assets Browser", "assets-browser"],
	] as const) {
		await editor.click(tab, page.getByTestId(panel));
		await editor.keys("Delete", "Control+c", "Control+v", "Control+x");
		// A delete or a cut would make this 0. A stray paste would show further down, where
		// exactly one copy is expected.
		expect(await sphere.count()).toBe(1);
	}
	await file.click();
	await expect.poll(() => getColour(file)).toBe(meant);
	expect(await getColour(sphere)).not.toBe(meant);
	// A click beside a dialog is none on what lies below.
	await editor.click("Edit", "Preferences...");
	const preferences = page.getByRole("dialog");
	await preferences.waitFor();
	await editor.click({ x: 5, y: 600 }, preferences.getByRole("button", { name: "Close" }));
	await preferences.waitFor({ state: "detached" });
	expect(await getColour(file)).toBe(meant);
	// Adding an object brings the keys back to the scene, so the new box gets the colour and
	// Delete takes it away.
	await editor.click("Add", "Box Mesh");
	const box = graph.getByRole("treeitem", { name: "New Box", exact: true });
	await box.waitFor();
	await expect.poll(() => getColour(box)).toBe(meant);
	await editor.keys("Delete");
	await expect.poll(() => box.count()).toBe(0);

	await sphere.click();
	await editor.keys("Control+c", "Control+v");
	const copies = graph.getByRole("treeitem", { name: "Sphere (Instanced Mesh)" });
	await copies.first().waitFor();
	expect(await copies.count()).toBe(1);
	await sphere.click();
	await file.click();
	// The click on the file has just moved the keys to the assets. Dropping onto the canvas
	// returns them to the scene, where the sphere is still selected, and Delete reaches it again.
	await editor.drop(page.locator("canvas"), "assets", join(editor.projectFolder, "assets/wood.png"));
	await editor.keys("Delete");
	await expect.poll(() => sphere.count()).toBe(0);
});

/** The page of the editor, and no other process. */
async function killPage(application: TestApplication) {
	// The wait starts before the crash is ordered, otherwise the event could pass unheard.
	const crashed = application.pages("editor")[0]!.waitForEvent("crash");
	const session = await application.pages("editor")[0]!.context().newCDPSession(application.pages("editor")[0]!);
	// A page that dies may never answer the command, so nobody waits for the reply, and a
	// rejection is swallowed to keep it from failing the run.
	void session.send("Page.crash").catch(() => {});
	await crashed;
	await application.connect();
}

test("a page that has died comes back with what was saved, and rests when the next one dies soon", async () => {
	let editor = await openFixture("every-kind");
	const { application, projectFile } = editor;
	// The old window object belongs to the dead page. The new one gets projectFile as well, so
	// that it can take the place of editor.
	const look = async () => Object.assign(await application.window("editor"), { projectFile });
	await editor.sees("Scene loaded and editor is ready.");
	await rename(editor, "Sphere", "Ball");
	await editor.save();
	// This second rename stays unsaved on purpose: the page must come back with "Ball" from the
	// disk.
	await rename(editor, "Ball", "Lost");
	await killPage(application);
	editor = await look();
	await editor.click("Not now");
	await editor.sees("This window had crashed");
	await editor.page.getByRole("treeitem", { name: "Ball", exact: true }).waitFor();
	await editor.screenshot("revived window");

	// The second crash comes well within five minutes of the first, so the page waits for Load
	// Again instead of loading by itself.
	await killPage(application);
	editor = await look();
	await editor.sees("This window has crashed twice within five minutes");
	await editor.screenshot("resting window");
	await editor.click("Load Again", "Not now");
	await editor.page.getByRole("treeitem", { name: "Ball", exact: true }).waitFor();
});

test("what an agent builds while the user leaves a scene is kept or refused, and nothing lands in the next scene unasked", async () => {
	const application = new TestApplication();
	installAgent(join(application.folder, "home"), "claude");
	const projectFile = application.copyFixture("every-kind");
	const assets = join(dirname(projectFile), "assets");
	// The second scene is a copy of the first, made before the application starts.
	cpSync(join(assets, "main.scene"), join(assets, "menu.scene"), { recursive: true });
	await application.start({ args: [projectFile], env: { SHELL: "/bin/sh" } });
	const editor = await application.editor(projectFile, { trust: true });
	await editor.sees("Scene loaded and editor is ready.");
	const agent = await TestAgent.connect(await startAgent(editor));
	onTestFinished(() => agent.close());
	/** Until the tools refuse. */
	const build = async () => {
		const built: string[] = [];
		// Only a thrown refusal ends the loop. The list therefore holds just the ids the tool has
		// confirmed, and the reason is the message of the first failure.
		for (;;) {
			try {
				const { id } = await agent.call("create_primitive_mesh", { type: "box" });
				built.push(id);
			} catch (error) {
				return { built, reason: String(error) };
			}
		}
	};
	const readScene = (name: string) => {
		const folder = join(assets, name, "meshes");
		return readdirSync(folder).map((file) => readFileSync(join(folder, file), "utf8"));
	};
	// Gives the confirmed ids that occur in none of the scene's mesh files. An empty result means
	// that every mesh the agent was promised has been saved.
	const findLost = (built: string[], scene: string) => {
		const files = readScene(scene).join();
		return built.filter((id) => !files.includes(id));
	};
	const question = editor.page.getByRole("alertdialog");
	const save = question.getByRole("button", { name: "Save", exact: true });

	// Not awaited, so that the agent goes on building while the user switches scenes.
	const building = build();
	const files = new AssetsBrowser(editor);
	await files.browse("assets");
	await editor.doubleClick(files.cell("menu.scene"));
	await editor.click("Continue", save);
	const { built, reason } = await building;
	expect(reason).toContain("The user is closing the open scene");
	await expect
		.poll(() => agent.fail("create_primitive_mesh", { type: "box" }))
		.toBe('The open scene is now "menu". Call get_active_scene first.');
	// The length is checked too, because an empty list would have nothing to lose and would pass
	// without proof.
	expect([built.length > 0, findLost(built, "main.scene")]).toEqual([true, []]);
	// This call also tells the agent about the new scene. Without it the second round of building
	// would be refused at once.
	expect(await agent.call("get_active_scene")).toMatchObject({ name: "menu" });

	const more = build();
	await editor.click("Close", save);
	const last = await more;
	await expect.poll(() => application.pages("editor").length, { timeout: 20_000 }).toBe(0);
	expect([last.built.length > 0, findLost(last.built, "menu.scene")]).toEqual([true, []]);
});
