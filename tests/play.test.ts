import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("every-kind", { trust: true });
	viewport = await Viewport.of(editor);
	await editor.sees("Sphere");
}, 120_000);

const pathOf = (name: string) => join(editor.projectFolder, name);

function write(name: string, content: string): string {
	mkdirSync(dirname(pathOf(name)), { recursive: true });
	writeFileSync(pathOf(name), content);
	return pathOf(name);
}

/** What the files of the scene hold, by their names. Its picture is taken anew by each save. */
function digestScene(): Record<string, string> {
	const entries = readdirSync(pathOf("assets/main.scene"), { recursive: true, withFileTypes: true });
	const files = entries
		.filter((entry) => entry.isFile() && entry.name !== "preview.png")
		.map(({ parentPath, name }) => join(parentPath, name));
	return Object.fromEntries(files.map((file) => [file, createHash("md5").update(readFileSync(file)).digest("hex")]));
}

const play = () => editor.page.getByRole("button", { name: "Play", exact: true });
const stop = () => editor.page.getByRole("button", { name: "Stop", exact: true });

/** Waits until the game can be seen. */
async function seesGame() {
	await stop().waitFor();
	await editor.page.getByTestId("play-cover").waitFor({ state: "detached", timeout: 60_000 });
	await stop().waitFor();
}

const inspector = () => editor.page.getByTestId("inspector");

async function giveBody(name: string) {
	await editor.select(name);
	await expect.poll(() => inspector().getByLabel("Name", { exact: true }).inputValue()).toBe(name);
	const section = editor.page.locator("section").filter({ has: editor.page.getByRole("button", { name: "Physics", exact: true }) });
	await section.getByRole("switch", { name: "Enabled" }).setChecked(true);
}

const game = (message: string) => `
import type { Mesh } from "@korvale/core";
export default class {
	constructor(private readonly mesh: Mesh) {}
	frames = 0;
	onStart() { console.log("${message}"); }
	onUpdate() {
		this.frames++;
		if (this.frames === 240) console.log("height", Math.round(this.mesh.getAbsolutePosition().y));
	}
}`;

test("a first game is played, changed and stopped", async () => {
	await giveBody("Ground");
	await editor.click(inspector().getByLabel("Motion Type"));
	await editor.click(editor.page.getByRole("option", { name: "Static", exact: true }));
	await giveBody("Sphere");
	await editor.type(inspector().getByLabel("Position y"), "300");
	await editor.drop("Drag'n'drop a script here", "assets", write("src/first.ts", game("hello")));
	await editor.save();
	const saved = digestScene();

	await expect.poll(() => play().isEnabled(), { timeout: 60_000 }).toBe(true);
	await play().click();
	await seesGame();
	await editor.sees("[LOG] hello");
	await editor.screenshot("play-running");
	await editor.sees(/\[LOG\] height/);
	expect(await editor.page.getByTestId("console").getByText("[LOG] height").textContent()).toBe("[LOG] height 50");
	await editor.screenshot("play-later");
	await stop().click();
	await play().waitFor();
	await editor.screenshot("play-stopped");
	await editor.save();
	expect(digestScene()).toEqual(saved);
	void viewport;
}, 240_000);
