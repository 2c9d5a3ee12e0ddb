import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let browser: AssetsBrowser;

beforeAll(async () => {
	editor = await openFixture("every-kind");
	browser = new AssetsBrowser(editor);
	await (await Viewport.of(editor)).editor.evaluate((editor) => editor.setState({ enableExperimentalFeatures: true }));
}, 120_000);

test("first look", async () => {
	await browser.browse("assets");
	await browser.choose("Add", "Cinematic");
	await browser.cell("New Cinematic.cinematic").dblclick();
	const tab = editor.page.getByTestId("cinematic");
	await tab.waitFor();
	await editor.screenshot("cinematic-1");
	await tab.getByTitle("Add Track").click();
	await editor.page.getByRole("menuitem", { name: "Property Track" }).click();
	await editor.screenshot("cinematic-2");
	expect(1).toBe(1);
	writeFileSync(join(editor.projectFolder, "x"), "");
});
