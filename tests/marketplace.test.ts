import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Marketplaces } from "./support/marketplaces.ts";
import type { TestWindow } from "./support/window.ts";

const services = new Marketplaces();
let editor: TestWindow;

beforeAll(async () => {
	await services.start();
	editor = await openFixture("empty", { env: services.environment });
}, 120_000);
afterAll(() => services.stop());

test("a stone floor comes from the web into the scene", async () => {
	expect(services.requests).toEqual([]); // nobody has looked at the panel yet
	await editor.click("Marketplace");
	await editor.sees("Bricks");
	const choose = (name: string, option: string) =>
		editor.click(editor.page.getByRole("combobox", { name }), editor.page.getByRole("option", { name: option, exact: true }));
	await choose("Service", "Poly Haven");
	await editor.click("Search filters");
	await editor.screenshot("marketplace-filters");
	await choose("Asset Type", "Textures");
	await editor.keys("Escape");
	await editor.type("Search the marketplace", "rock");
	await editor.keys("Enter");
	await editor.sees("1 results on page 1");
	await editor.sees("Powered by Poly Haven");
	await editor.click("Rock Floor");
	await editor.sees("Worn stones.");
	await editor.screenshot("marketplace");
	await editor.click("Import Asset");
	await editor.sees("Successfully imported Rock Floor");
	await editor.click("Open Folder");
	await editor.sees("Rock Floor.material");
	await editor.screenshot("marketplace-imported");
	const folder = join(editor.projectFolder, "assets/polyhaven/rock_floor");
	expect(readdirSync(folder).sort()).toEqual([
		"Rock Floor.material",
		"Rock Floor_NormalParallax.png",
		"Rock Floor_ORM.png",
		"Rock Floor_ao.jpg",
		"Rock Floor_diffuse.jpg",
		"Rock Floor_displacement.jpg",
		"Rock Floor_nor_gl.jpg",
		"Rock Floor_rough.jpg",
		"editor_preview.png",
	]);
	expect(editor.readJson("assets/polyhaven/rock_floor/Rock Floor.material")).toMatchObject({
		albedoTexture: { name: "assets/polyhaven/rock_floor/Rock Floor_diffuse.jpg" },
		useParallax: true,
	});
});

test("an import that fails says why, and an earlier one stays as it was", async () => {
	const folder = join(editor.projectFolder, "assets/polyhaven");
	const before = readdirSync(join(folder, "rock_floor"));
	services.special.set("/files/rock_nor_gl_1k.jpg", (response) => response.writeHead(200).end("<h1>Sign in to the hotel's network</h1>"));
	await editor.click("Marketplace", "Rock Floor", "Import Asset");
	await editor.sees(/Failed to import Rock Floor: The file of 127.0.0.1 isn't the one that was announced/);
	expect(readdirSync(join(folder, "rock_floor"))).toEqual(before);
	expect(readdirSync(folder)).toEqual(["rock_floor"]);
	services.special.clear();
});

test("the tab closes and comes back by its menu", async () => {
	const tab = editor.page.locator(".flexlayout__tab_button", { hasText: "Marketplace" });
	await editor.click("Views");
	await editor.page.getByRole("menuitemcheckbox", { name: "Marketplace", checked: true }).click();
	await expect.poll(() => tab.count()).toBe(0);
	await editor.click("Views");
	await editor.page.getByRole("menuitemcheckbox", { name: "Marketplace", checked: false }).click();
	await expect.poll(() => tab.count()).toBe(1);
	expect(existsSync(join(editor.projectFolder, "assets/polyhaven/rock_floor"))).toBe(true);
});
