import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { beforeAll, expect, test } from "vitest";
import { openFixture, TestApplication } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

const storedLayout = "korvale-editor-layout";

const tab = (editor: TestWindow, name: string) => editor.page.getByRole("tab", { name, exact: true });
const width = async (editor: TestWindow, panel: string) => Math.round((await editor.page.getByTestId(panel).boundingBox())!.width);

async function dragTab(editor: TestWindow, name: string, onto: string) {
	const [from, to] = [(await tab(editor, name).boundingBox())!, (await tab(editor, onto).boundingBox())!];
	const { mouse } = editor.page;
	await mouse.move(from.x + 10, from.y + 10);
	await mouse.down();
	await mouse.move(to.x + to.width - 5, to.y + 10, { steps: 10 });
	// A line shows where it will be.
	await editor.page.locator(".flexlayout__outline_rect").waitFor();
	await mouse.up();
}

/** Makes a panel fail as soon as it is drawn, as a fault in its code would. */
async function breakPanel(editor: TestWindow, name: "graph" | "inspector" | "preview" | "layout") {
	const viewport = await Viewport.of(editor);
	await viewport.editor.evaluate(({ layout }, name) => {
		const panel = name === "layout" ? layout : layout[name];
		panel.render = () => {
			throw new Error("out of order");
		};
		panel.forceUpdate();
	}, name);
}

let shared: TestWindow;

beforeAll(async () => {
	shared = await openFixture("empty");
});

/** As the first one of a session, for tests that save nothing and change no settings. */
async function openWindow(): Promise<TestWindow> {
	await shared.page.reload();
	await shared.click("Not now");
	await Viewport.of(shared);
	return shared;
}

test("panels take the size and the place that the user gives them, and keep both through a restart", async () => {
	const editor = await openFixture("empty");
	await Viewport.of(editor);
	const before = await width(editor, "inspector");
	const splitter = (await tab(editor, "Inspector").boundingBox())!;
	// The line between viewport and inspector.
	await editor.drag({ x: splitter.x - 2, y: 300 }, { x: splitter.x - 102, y: 300 });
	await expect.poll(() => width(editor, "inspector")).toBe(before + 100);

	// The viewport alone, and back.
	const beside = await width(editor, "preview");
	const maximize = editor.page.getByRole("button", { name: "Maximize tabset" }).nth(1);
	await maximize.click();
	const isAlone = async () => (await width(editor, "preview")) === (await editor.page.evaluate(() => innerWidth));
	await expect.poll(isAlone).toBe(true);
	await editor.page.reload();
	await editor.click("Not now");
	await Viewport.of(editor);
	await expect.poll(isAlone).toBe(true);
	// The panels behind it are there, and take part.
	await editor.click("Add", "Box Mesh");
	await editor.click("Restore tabset");
	await editor.sees("New Box");
	await expect.poll(() => width(editor, "preview")).toBe(beside);
	// A panel that is asked for doesn't stay behind it.
	await maximize.click();
	await expect.poll(isAlone).toBe(true);
	await editor.click("Preview", "Edit Camera");
	await expect.poll(() => width(editor, "preview")).toBe(beside);

	// Moved to the console, the tree stands in front of it.
	await dragTab(editor, "Graph", "Console");
	await expect.poll(async () => (await tab(editor, "Graph").boundingBox())!.y).toBe((await tab(editor, "Console").boundingBox())!.y);
	expect(await editor.page.getByRole("button", { name: "Clear" }).isVisible()).toBe(false);

	const again = await editor.reopen();
	await Viewport.of(again);
	expect(await width(again, "inspector")).toBe(before + 100);
	expect((await tab(again, "Graph").boundingBox())!.y).toBe((await tab(again, "Console").boundingBox())!.y);
	await again.click("Console");
	expect(await again.page.getByRole("button", { name: "Clear" }).isVisible()).toBe(true);

	// One from before the animation editor gets its tab, and keeps its form.
	await again.page.evaluate((key) => {
		type Part = { id?: string; children?: Part[] };
		const withoutAnimations = (part: Part): Part => ({
			...part,
			...(part.children && { children: part.children.filter(({ id }) => id !== "animations").map(withoutAnimations) }),
		});
		const stored = JSON.parse(localStorage.getItem(key)!);
		localStorage.setItem(key, JSON.stringify({ ...stored, layout: withoutAnimations(stored.layout) }));
	}, storedLayout);
	await again.page.reload();
	await again.click("Not now");
	await Viewport.of(again);
	expect(await width(again, "inspector")).toBe(before + 100);
	expect((await tab(again, "Animations").boundingBox())!.y).toBe((await tab(again, "Console").boundingBox())!.y);

	// Rubbish in its place gives the usual arrangement.
	for (const rubbish of [
		"{ rubbish",
		'{ "version": "5.0.0-alpha.3", "layout": { "type": "row", "children": [] } }',
		'{ "version": "4" }',
	]) {
		await again.page.evaluate(([key, value]) => localStorage.setItem(key!, value!), [storedLayout, rubbish]);
		await again.page.reload();
		await Viewport.of(again);
		expect(await width(again, "inspector")).toBe(before);
	}
});

test("the scene has a quarter of the window and more, and its toolbar stays one row however narrow it is", async () => {
	const editor = await openFixture("empty");
	await Viewport.of(editor);
	const box = async (test: string) => (await editor.page.getByTestId(test).boundingBox())!;
	const part = async () => {
		const [bounds, window] = [await box("preview"), editor.page.viewportSize()!];
		return (bounds.width * bounds.height) / (window.width * window.height);
	};
	await editor.page.setViewportSize({ width: 1280, height: 720 });
	await expect.poll(part).toBeGreaterThanOrEqual(0.26);
	await editor.page.setViewportSize({ width: 1920, height: 1080 });
	await expect.poll(part).toBeGreaterThanOrEqual(0.28);

	await editor.page.setViewportSize({ width: 800, height: 720 });
	const bounds = await box("preview");
	const bar = await box("preview-toolbar");
	expect(bar).toMatchObject({ y: bounds.y, height: 38 });
	const play = (await editor.page.getByRole("button", { name: "Play", exact: true }).boundingBox())!;
	expect(play.x + play.width).toBeLessThanOrEqual(bounds.x + bounds.width);
});

test("an error in one panel stays there, and the scene outlives it", async () => {
	const editor = await openWindow();
	await editor.click("Add", "Box Mesh");
	await (await Viewport.of(editor)).editor.evaluate(({ layout }) => layout.preview.setState({ playEnabled: true, playDisabledReason: "" }));
	for (const panel of ["inspector", "graph", "preview"] as const) {
		await breakPanel(editor, panel);
		await editor.sees("out of order");
		await editor.click("Reload panel");
		await editor.page.getByText("out of order", { exact: true }).waitFor({ state: "detached" });
	}
	await editor.page
		.locator(":enabled")
		.and(editor.page.getByRole("button", { name: "Play", exact: true }))
		.waitFor();
	const viewport = await Viewport.of(editor);
	await viewport.drawn();
	await editor.select("Scene");
	await editor.click(await viewport.toPage([0, 0, 0]));
	expect(await viewport.field("Name")).toBe("New Box");
	const box = editor.page.getByRole("treeitem", { name: "New Box" });
	await editor.keys("Delete");
	await box.waitFor({ state: "detached" });
	await editor.keys("Control+Z");
	await box.waitFor();
	await editor.click("Console");
	await editor.sees('The panel "Preview" failed: out of order');

	// An object that can't be shown leaves the inspector to the others.
	await viewport.editor.evaluate(({ layout: { preview } }) => {
		preview.scene!.getMeshByName("New Box")!.metadata = { scripts: "none" };
	});
	await editor.select("New Box");
	await editor.sees("This panel ran into an error.");
	await editor.select("Scene");
	await editor.sees("IBL Intensity");
});

test("an error of the layout itself gives the usual arrangement and loads the page again, once", async () => {
	const editor = await openWindow();
	await breakPanel(editor, "layout");
	await editor.click("Not now");
	await Viewport.of(editor);
	await breakPanel(editor, "layout");
	await editor.sees("The editor's window could not be drawn.");
	await editor.click("Reload window", "Not now");
	await Viewport.of(editor);
});

test("the menus act, on the text being typed or on the scene", async () => {
	const editor = await openWindow();
	const viewport = await Viewport.of(editor);
	await editor.tells(/you have not trusted the project/, () => editor.keys("Control+B"));
	await editor.click("Add", "Box Mesh");
	const name = editor.page.getByTestId("inspector").getByLabel("Name", { exact: true });
	await name.click();
	await editor.keys("End");
	await editor.page.keyboard.type("es");
	await editor.keys("Control+Z");
	expect(await name.inputValue()).toBe("New Box");
	expect(await editor.page.getByRole("treeitem", { name: "New Box" }).count()).toBe(1);
	await editor.click("Edit", "Redo");
	await expect.poll(() => name.inputValue()).toBe("New Boxes");
	await editor.click("Edit", "Undo");
	await expect.poll(() => name.inputValue()).toBe("New Box");
	await editor.click("Edit", "Select All");
	await expect.poll(() => name.evaluate((field: HTMLInputElement) => field.selectionEnd! - field.selectionStart!)).toBe("New Box".length);
	await editor.page.keyboard.type("crate");
	await editor.keys("Enter");
	await editor.page.getByRole("treeitem", { name: "crate" }).waitFor();

	await editor.select("crate");
	await editor.click("Edit", "Copy");
	await editor.click("Edit", "Paste");
	await expect.poll(() => editor.page.getByRole("treeitem", { name: /crate/ }).count()).toBe(2);
	await editor.click("Edit", "Undo");
	await expect.poll(() => editor.page.getByRole("treeitem", { name: /crate/ }).count()).toBe(1);

	await editor.click("Preview", "Rotation");
	await editor.page.getByRole("radio", { name: "Toggle rotation gizmo", checked: true }).waitFor();
	await editor.keys("Control+R");
	await editor.page.getByRole("radio", { name: "Select mode", checked: true }).waitFor();

	const bounds = join(editor.application.folder, "picture.png");
	const question = editor.application.dialogs.answerNext(bounds);
	await viewport.drawn();
	await editor.click("Preview");
	await editor.page.getByRole("menuitem", { name: "Screenshot" }).hover();
	await editor.click(editor.page.getByRole("menuitem", { name: "720p" }));
	expect(await question).toContain("Save scene screenshot");
	await expect.poll(async () => (await sharp(readFileSync(bounds)).metadata()).width).toBe(1280);
});

test("another project opens in the same window; one that can't be read costs nothing", async () => {
	const editor = await openFixture("empty");
	const { dialogs, folder } = editor.application;
	await Viewport.of(editor);
	await editor.click("Add", "Box Mesh");
	const broken = join(folder, "broken.kvleditor");
	writeFileSync(broken, "[]");
	void dialogs.answerNext(broken);
	await editor.click("File", "Open Project");
	await editor.sees("Can't open the project");
	await editor.click(editor.page.getByRole("alertdialog").getByRole("button"));
	expect(await editor.page.getByRole("treeitem", { name: "New Box" }).count()).toBe(1);

	mkdirSync(join(folder, "harbour"));
	const other = join(folder, "harbour/project.kvleditor");
	writeFileSync(other, JSON.stringify({ gizmoSnap: { translationEnabled: true, translationStep: 7 } }));
	void dialogs.answerNext(other);
	await editor.click("File", "Open Project", "Don't Save");
	await editor.page.getByRole("treeitem", { name: "New Box" }).waitFor({ state: "detached" });
	await editor.click("Not now");
	const viewport = await Viewport.of(editor);
	expect(await viewport.editor.evaluate(({ state }) => state.projectPath)).toBe(other);
	expect(await editor.page.title()).toBe("harbour");
	// What belonged to the old project can't come back into this one.
	await editor.keys("Control+Z");
	await editor.click("Snap");
	expect(await editor.page.getByRole("dialog").getByRole("textbox").first().inputValue()).toBe("7");
	expect(await editor.page.getByRole("treeitem", { name: "New Box", includeHidden: true }).count()).toBe(0);

	// The window holds this project now, and no longer the first one.
	const { application, projectFile } = editor;
	await application.startAgain({ args: [other] });
	await application.startAgain({ args: [projectFile] });
	await expect.poll(() => application.pages("editor").length).toBe(2);
	const second = await application.editor(projectFile);
	await Viewport.of(second);
	void dialogs.answerNext(other);
	await second.click("File", "Open Project", "Continue");
	await second.sees(/harbour.* is open in another window/);
});

test("a project that asks for WebGPU gets WebGL where WebGPU fails to start", async () => {
	const application = new TestApplication();
	const file = join(application.folder, "project.kvleditor");
	writeFileSync(file, '{ "isWebGPU": true }');
	await application.start({ args: [file] });
	const { page } = await application.editor(file);
	await page.addInitScript(() => {
		const adapter = { features: new Set(), limits: {}, requestDevice: () => Promise.reject(new Error("no device")) };
		Object.defineProperty(navigator, "gpu", { value: { requestAdapter: async () => adapter } });
	});
	await page.reload();
	const editor = await application.editor(file);
	await editor.sees("WebGPU could not be started, so the viewport uses WebGL");
	const viewport = await Viewport.of(editor);
	await editor.click("Add", "Box Mesh");
	await viewport.drawn();
	const [red, green, blue] = await viewport.color([0, 0, 0]);
	// The unlit box in front of the sky.
	expect(red + green + blue).toBeLessThan(30);
});

test("a project that asks for WebGPU shows its scene, whatever the machine can do", async () => {
	const application = new TestApplication();
	const file = join(application.folder, "project.kvleditor");
	writeFileSync(file, '{ "isWebGPU": true }');
	await application.start({ args: [file] });
	const editor = await application.editor(file);
	const viewport = await Viewport.of(editor);
	await editor.click("Add", "Box Mesh");
	await viewport.drawn();
	const [red, green, blue] = await viewport.color([0, 0, 0]);
	expect(red + green + blue).toBeLessThan(30);
});

test("the console keeps the last thousand lines, and the place to which the user has scrolled", async () => {
	const window = await openWindow();
	await window.click("Console");
	const { editor: root } = await Viewport.of(window);
	const result = await root.evaluate(async ({ layout }) => {
		const { console } = layout;
		// The page's tree follows a change in a task of its own, which may come after the next frame.
		const until = async (isDrawn: () => boolean) => {
			for (const end = performance.now() + 10_000; !isDrawn() && performance.now() < end; ) {
				await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
			}
		};
		for (let line = 0; line <= 1000; line++) {
			console.log(`line ${line}`);
		}
		const find = (line: string) => document.evaluate(`//div[text()='${line}']`, document).iterateNext() as HTMLElement | null;
		await until(() => find("line 1000") !== null);
		const view = find("line 1")!.closest(".overflow-auto")!;
		const isAtEnd = () => view.scrollTop >= view.scrollHeight - view.clientHeight - 1;
		await until(isAtEnd);
		const followed = isAtEnd();
		view.scrollTop = 50;
		const progress = await console.progress("working");
		await until(() => view.textContent.endsWith("working"));
		const stayed = view.scrollTop;
		progress.setState({ done: true, message: "worked" });
		await until(() => view.textContent.endsWith("worked"));
		const text = view.textContent.slice(-6);
		const entries = console.getEntriesSince(0);
		return { followed, stayed, text, count: entries.length, first: entries[0], last: entries.at(-1), next: console.nextEntryId };
	});
	// The line that the user reads stays where it is while an older one goes.
	expect(result.stayed).toBeLessThanOrEqual(50);
	expect(result).toMatchObject({ followed: true, text: "worked", count: 1000, next: 1002 });
	expect(result.first).toMatchObject({ id: 2, level: "log", message: "line 2" });
	expect(result.last).toMatchObject({ id: 1001, message: "worked" });

	await window.page.getByText("worked", { exact: true }).scrollIntoViewIfNeeded();
	await window.click("Assets Browser");
	await root.evaluate(({ layout }) => {
		for (let line = 0; line < 100; line++) {
			layout.console.log(`behind ${line}`);
		}
	});
	await window.click("Console");
	const isInView = (line: string) =>
		window.page.getByText(line, { exact: true }).evaluate((line) => {
			const view = line.closest(".overflow-auto")!;
			return line.getBoundingClientRect().bottom <= view.getBoundingClientRect().bottom;
		});
	await expect.poll(() => isInView("behind 99")).toBe(true);

	await root.evaluate(({ layout }) => {
		document.querySelector("[data-testid=console]")!.closest<HTMLElement>(".overflow-auto")!.style.height = "50%";
		layout.console.log("in a lower panel");
	});
	await expect.poll(() => isInView("in a lower panel")).toBe(true);

	// What the user selects stays under the pointer until they leave, and is copied as a whole.
	const line = (text: string) => window.page.getByText(text, { exact: true });
	const [from, to] = [(await line("behind 98").boundingBox())!, (await line("behind 99").boundingBox())!];
	await window.drag({ x: from.x + 14, y: from.y + 5 }, { x: to.x + 60, y: to.y + 5 });
	await root.evaluate(({ layout }) => layout.console.log("while reading"));
	await line("while reading").waitFor({ state: "attached" });
	expect(await isInView("while reading")).toBe(false);
	await root.evaluate(() => {
		navigator.clipboard.writeText = async (text) => void (document.body.title = text);
	});
	await line("behind 99").click({ button: "right", position: { x: 24, y: 8 } });
	await window.page.getByRole("menuitem", { name: "Copy" }).click();
	await expect.poll(() => window.page.evaluate(() => document.body.title)).toMatch(/behind 98\s+behind/);
	await window.page.mouse.move(5, 5);
	await expect.poll(() => isInView("while reading")).toBe(true);
});

test("whatever scripts log, the console shows it among the other lines, and no job waits for its line for ever", async () => {
	const window = await openWindow();
	const { editor } = await Viewport.of(window);
	await editor.evaluate(async ({ layout: { console, preview } }) => {
		console.log("before");
		console.log({ wheels: 4 } as never);
		console.warn(preview.camera as never);
		console.log("after");
		// More jobs begin at once than the console has lines.
		const jobs = await Promise.all(Array.from({ length: 1100 }, (_, index) => console.progress(`job ${index}`)));
		for (const job of jobs) {
			job.setState({ done: true });
		}
		console.log({ wheels: 3 } as never);
		console.log("at last");
	});
	await window.click("Console");
	await window.page.getByText('{"wheels":3}', { exact: true }).waitFor();
	await window.page.getByText("at last", { exact: true }).waitFor();
	expect(await window.page.getByText("Reload panel").count()).toBe(0);
});
