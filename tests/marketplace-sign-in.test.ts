/*
 * Runs the Sketchfab sign-in from the editor's button through a browser and back, against local
 * services. Two shell scripts stand in for `xdg-open` and `secret-tool`: the first writes down the
 * address that the editor wants to open, and `answer` takes it from there and plays the user in
 * the browser. The order of the tests matters: the second needs the signed-out state that the
 * first ends with, and the third removes the script that keeps secrets. Whenever the application
 * restarts, the shared `editor` is replaced.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { findChromium, testBrowserFlags } from "./support/chromium.ts";
import { Marketplaces } from "./support/marketplaces.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

// The callback of a sign-in has a port of its own, so all that uses it stands in this file.

const services = new Marketplaces();
let browser: Browser;
let editor: TestWindow;

/** The user's own browser would open here. */
const opened = () => join(editor.application.folder, "opened");

beforeAll(async () => {
	// The services come first, because the editor gets their environment when it is launched.
	await services.start();
	browser = await chromium.launch({ executablePath: findChromium(), args: ["--no-sandbox", ...testBrowserFlags] });
	editor = await openFixture("every-kind", { env: services.environment });
	// Files are created without permission to execute, so each script needs the chmod before the
	// editor can run it.
	const provide = (name: string, script: string) => {
		const program = join(editor.application.dialogs.programs, name);
		writeFileSync(program, `#!/bin/sh\n${script}\n`);
		chmodSync(program, 0o755);
	};
	// Written under another name and then renamed, which happens in one step, so whoever sees the
	// file finds the whole address in it.
	provide("xdg-open", `printf %s "$1" > "${opened()}.part"; mv "${opened()}.part" "${opened()}"`);
	// Keeps what it gets where only it can read it.
	const vault = join(editor.application.folder, "vault");
	// A shell redirect creates files but no folders, so the folder must exist before the first
	// secret is stored.
	mkdirSync(vault);
	// The empty loop runs through all arguments and leaves the last one in `$name`, which becomes
	// the file's name. Secrets come through standard input and are kept as base64, so a search for
	// the plain token finds nothing here. `${vault}` is filled in by TypeScript, `$name` and `$1`
	// by the shell.
	provide(
		"secret-tool",
		`for name; do :; done
file="${vault}/$name"
case "$1" in
store) base64 > "$file" ;;
lookup) [ -e "$file" ] && base64 -d "$file" ;;
clear) rm -f "$file" ;;
esac`,
	);
}, 120_000);
afterAll(async () => {
	services.stop();
	// When the setup fails early, there is no browser to close.
	await browser?.close();
});

/** Signs in at the service's page. Answers what the browser shows at the end. */
async function answer(link: "Allow" | "Decline" | "Forge" | "Forget"): Promise<string> {
	await expect.poll(() => existsSync(opened())).toBe(true);
	const address = readFileSync(opened(), "utf8");
	// Removed at once, so that the next sign-in waits for its own address instead of reading this
	// one again.
	rmSync(opened());
	const page = await browser.newPage();
	await page.goto(address);
	await page.getByRole("link", { name: link, exact: true }).click();
	const title = page.getByText(/^Authentication/);
	await title.waitFor();
	// The title and the message stand in separate lines; with every run of whitespace folded into
	// one space they can be checked as one sentence.
	const text = (await page.locator("body").innerText()).replaceAll(/\s+/g, " ");
	await page.close();
	return text;
}

async function openChair(window: TestWindow): Promise<void> {
	await window.click("Marketplace");
	await window.page.getByRole("combobox", { name: "Service" }).click();
	await window.click(window.page.getByRole("option", { name: "Sketchfab" }));
	await window.click("Wooden Chair");
	await window.sees("To sit on.");
}

/**
 * The same text can be on show more than once, and the last match is taken.
 */
const notice = (window: TestWindow, text: string | RegExp) => window.page.locator("[data-sonner-toast]").getByText(text).last();

test("users who sign in may load models, and their token stays a secret", async () => {
	const { application, page } = editor;
	await editor.sees("Scene loaded and editor is ready.");
	await openChair(editor);
	await editor.click("Open In Marketplace");
	await expect.poll(() => existsSync(opened()) && readFileSync(opened(), "utf8")).toBe(`${services.url}/models/f00d4711`);
	// This address came from "Open In Marketplace". Left in place, it would be taken by `answer`
	// for the page of the sign-in.
	rmSync(opened());
	for (const [link, message] of [
		["Decline", "Sketchfab OAuth failed: The user declined"],
		["Forget", "Sketchfab OAuth failed: missing access token."],
	] as const) {
		// A failed attempt must leave the button usable, since each round and the steps after the
		// loop press it again.
		await editor.click("Login to Sketchfab");
		expect(await answer(link)).toContain(`Authentication Failed ${message}`);
		await notice(editor, message).waitFor();
	}
	await editor.click("Login to Sketchfab");
	expect(await answer("Forge")).toContain("Authentication Failed No window of Korvale Editor is waiting for this sign-in.");

	// Another window waits for nothing, and learns of it all the same.
	await application.startAgain({ args: [application.copyFixture("empty")] });
	await expect.poll(() => application.pages("editor").length).toBe(2);
	const other = await application.window("editor");
	await other.click("Not now");
	await openChair(other);
	await other.sees("Login to Sketchfab");

	await editor.click("Login to Sketchfab");
	expect(await answer("Allow")).toContain("Authentication Successful");
	await editor.sees("GLTF");
	await other.sees("GLTF");
	await page.getByRole("combobox", { name: "Format" }).click();
	expect(await page.getByRole("option").allTextContents()).toEqual(["GLTF", "USDZ"]);
	await editor.keys("Escape");
	await editor.click("Marketplace Settings");
	await editor.sees("Logged in");
	// `textContent` puts the label and its value together without a space.
	expect(await page.getByRole("alertdialog").textContent()).toContain("AuthenticationLogged in");
	await editor.screenshot("marketplace-signed-in");
	await editor.click("Close");

	services.spoil("/files/chair.zip", "a web page");
	await editor.click("Import Asset");
	await notice(editor, /Failed to import Wooden Chair/).waitFor();
	// The archive must be whole again before the second try, which also shows that the failed
	// import doesn't block a new one.
	services.mend();
	await editor.click("Import Asset");
	await notice(editor, "Successfully imported Wooden Chair").waitFor();
	const folder = join(editor.projectFolder, "assets/sketchfab/f00d4711");
	expect(readdirSync(folder)).toEqual(expect.arrayContaining(["scene.gltf", "scene.bin", "textures"]));
	const viewport = await Viewport.of(editor);
	await viewport.dropAssets([0, 0, 0], join(folder, "scene.gltf"));
	// A texture with this name in the scene shows that the model found its pictures beside it, and
	// not only that its file was read.
	await expect
		.poll(() =>
			viewport.editor.evaluate(({ layout }) => layout.preview.scene!.textures.some(({ name }) => name.includes("wood_baseColor"))),
		)
		.toBe(true);
	await editor.save();
	await other.close();

	// Files are read as raw bytes, so the token would be found in databases and other binary files
	// too. The folder includes the vault, where it is kept only as base64.
	const findToken = () =>
		readdirSync(application.folder, { recursive: true, withFileTypes: true })
			.filter((entry) => entry.isFile())
			.map((entry) => join(entry.parentPath, entry.name))
			.filter((path) => readFileSync(path).includes(services.token));
	expect(findToken()).toEqual([]);
	expect(application.output).not.toContain(services.token);
	expect(services.complaints).toEqual([]);

	await application.stop();
	// Nobody signs in after this start. The formats can only be offered because the token came
	// back from the vault.
	await application.start({ args: [editor.projectFile], env: services.environment });
	editor = await application.editor(editor.projectFile);
	await openChair(editor);
	await editor.sees("GLTF");
	// After signing out, users see none of the models that they could load before, even when the service doesn't answer.
	services.spoil("/v3/models/f00d4711", 500);
	await editor.click("Marketplace Settings", "Logout");
	await editor.sees("Not logged in");
	await editor.click("Close");
	await editor.page.getByRole("alert").getByText("127.0.0.1 answered 500").waitFor();
	services.mend();
	await editor.click("Try again");
	await editor.sees("Login to Sketchfab");
	// Signing out must delete the stored secret, not merely forget it in memory.
	expect(readdirSync(join(application.folder, "vault"))).toEqual([]);
	expect(findToken()).toEqual([]);
});

test("a sign-in that can't begin says why", async () => {
	// Occupies the port of the callback, so the editor can't listen for the answer of a sign-in.
	const stranger = createServer().listen(9542, "127.0.0.1");
	await new Promise((resolve) => stranger.once("listening", resolve));
	await editor.click("Login to Sketchfab");
	await notice(editor, "Signing in doesn't work").waitFor();
	// No browser may open, because its answer could reach nobody.
	expect(existsSync(opened())).toBe(false);
	// The port must be free again for the sign-in of the next test.
	await new Promise((resolve) => stranger.close(resolve));
});

test("without protected storage a sign-in ends with the application, and without an identifier there is none", async () => {
	const { application } = editor;
	rmSync(join(application.dialogs.programs, "secret-tool"));
	// Ends with a click on the login button, which is on show only to users who are signed out.
	// The second restart thereby proves that the sign-in after the first one wasn't kept.
	const restart = async (environment: Record<string, string>) => {
		await application.stop();
		await application.start({ args: [editor.projectFile], env: environment });
		editor = await application.editor(editor.projectFile);
		await openChair(editor);
		await editor.click("Login to Sketchfab");
	};
	await restart(services.environment);
	expect(await answer("Allow")).toContain("Authentication Successful");
	await editor.sees("GLTF");
	// The later key wins over the one from the spread, so only the identifier changes.
	await restart({ ...services.environment, SKETCHFAB_CLIENT_ID: "" });
	await notice(editor, /missing SKETCHFAB_CLIENT_ID/).waitFor();
	expect(existsSync(opened())).toBe(false);
});
