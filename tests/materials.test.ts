import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;

beforeAll(async () => {
	editor = await openFixture("every-kind");
	await editor.sees("Orbit");
});

const inspector = () => editor.page.getByTestId("inspector");

test("a mesh loses its material, gets one of the library, and has the first one back after undo", async () => {
	await editor.select("Sphere");
	await inspector().getByRole("button", { name: "Remove", exact: true }).click();
	await editor.page.getByRole("button", { name: "Continue" }).click();
	await inspector().getByRole("button", { name: "Create Material" }).click();
	await editor.page.getByRole("menuitem", { name: "Materials Library" }).click();
	await editor.page.getByRole("menuitem", { name: "Grid Material" }).click();
	await expect.poll(() => inspector().getByText("GridMaterial").count()).toBe(1);
	await editor.screenshot("materials-grid");
	await editor.keys("Control+z");
	await editor.keys("Control+z");
	await expect.poll(() => inspector().getByText("StandardMaterial").count()).toBe(1);
	await editor.screenshot("materials-standard");
});
