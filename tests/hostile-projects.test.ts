/*
 * Opens projects prepared to reach beyond their own folder or to stall the editor, and checks the
 * outcome from outside: files in the home folder, stored settings, requests at a local server, and
 * the icons shown. Each test starts an application of its own, so nothing carries over between
 * them. The preparation always comes before the project is opened, and snapshots are taken before
 * the step under test. `giveScript` and `nest` build the content that several cases share.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openFixture, TestApplication } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { hostileProjects, link, makeHome, scene } from "./support/hostile-projects.ts";

// Projects that a stranger has prepared. They are opened, not trusted, edited and saved like any other.

test.each(hostileProjects)("a project with %s changes nothing of the user's", async (_name, prepare, told, outcome) => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	const { home, read } = makeHome(application.folder);
	prepare(join(projectFile, ".."), home);
	// Taken after `prepare`, which is given the home folder and may write there itself. Only what
	// the editor does later counts as a difference.
	const before = read();

	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile);
	await editor.sees(told);
	// Some of it is told before there is anything to save.
	await editor.sees(/editor is ready|Failed to load scene/);
	await editor.tells(outcome, () => editor.keys("Control+S"));
	await editor.screenshot("hostile");
	// Compared after a save, since writing through something the project has prepared is what
	// could change the home folder.
	expect(read()).toEqual(before);
});

/** The script "evil.ts" for the object "Ground". */
function giveScript(projectFile: string, code: string): void {
	const file = join(projectFile, "..", scene, "meshes/ground.json");
	const ground = JSON.parse(readFileSync(file, "utf8"));
	// Replaces all metadata of the first mesh, so a script it had before is gone.
	ground.meshes[0].metadata = { scripts: [{ key: "evil.ts", enabled: true }] };
	writeFileSync(file, JSON.stringify(ground));
	// Fails if the folder exists, so the fixture must come without a "src".
	mkdirSync(join(projectFile, "../src"));
	writeFileSync(join(projectFile, "../src/evil.ts"), code);
}

/**
 * Stores one key of its own, then removes every key it can see and logs them. The log line
 * "removed round" thus shows that the game saw its own key and none of the editor's.
 */
const greedy = `export function onStart() {
	localStorage.setItem("round", "1");
	const keys = Object.keys(localStorage);
	for (const key of keys) {
		localStorage.removeItem(key);
	}
	console.log("removed", keys.join());
}`;

test("a question of trust ends with its project, and a yes to the next one lets a game remove no more than its own saves", async () => {
	const application = new TestApplication();
	const [first, second] = ["empty", "every-kind"].map((name) => application.copyFixture(name)) as [string, string];
	giveScript(second, greedy);
	await application.start({ args: [first] });
	const editor = await application.window("editor");
	await editor.sees('Do you trust the project "empty"?');
	// Not awaited, because the answer is only used once Control+O opens the dialog.
	void application.dialogs.answerNext(second);
	await editor.keys("Control+O");
	await editor.click("Continue");
	await editor.sees('Do you trust the project "every-kind"?');
	// The question about "empty" must be gone. With both on the page, a yes could be meant for one
	// project and count for the other.
	expect(await editor.page.getByText("Do you trust").count()).toBe(1);
	await editor.click("Trust project");

	const play = editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
	// The button is there before it can be used, so the test waits for its enabled state before it
	// clicks.
	await play.and(editor.page.locator(":enabled")).waitFor();
	// Spreading makes a plain object of the storage, which can be handed out of the page and
	// compared.
	const readStored = () => editor.page.evaluate(() => ({ ...localStorage }));
	const before = await readStored();
	// Without a key of the editor in the storage, the comparison at the end would prove nothing.
	expect(Object.keys(before)).toContain("korvale-editor-trusted-projects");
	await play.click();
	await editor.sees("[LOG] removed round");
	// Further keys may have come, but each one from before must still be there with its value.
	expect(await readStored()).toMatchObject(before);
});

test("a project with pipes, files without an end, scripts and foreign addresses opens, and nobody hears of it", async () => {
	const heard: string[] = [];
	// Notes the path of each request. Port 0 lets the system choose a free one, so the address can
	// only be built after listening has begun.
	const stranger = createServer((request, response) => {
		heard.push(request.url!);
		response.setHeader("access-control-allow-origin", "*").end();
	});
	await new Promise<void>((resolve) => stranger.listen(0, "127.0.0.1", resolve));
	const address = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}/wood.png`;

	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	const folder = join(projectFile, "..", scene);
	// Opening a pipe to read waits until somebody writes, and here nobody does. A loader that
	// opens whatever carries the right name would stand still.
	execFileSync("mkfifo", [join(folder, "meshes/pipe.json"), join(projectFile, "../package.json.lock"), join(folder, "lights/pipe.json")]);
	// Reading /dev/zero has no end, so a loader that wants the whole file would never be done.
	for (const name of ["nodes/zeros.json", "cameras/zeros.json", "geometries/box-geometry.korvalebinarymeshdata"]) {
		link(folder, name, "/dev/zero");
	}
	for (const name of ["ground", "twin"]) {
		const file = join(folder, `meshes/${name}.json`);
		writeFileSync(file, readFileSync(file, "utf8").replaceAll("assets/wood.png", address));
	}

	const mark = join(application.folder, "was-here");
	// If the script ever ran, it would leave this file behind. JSON.stringify turns the path into
	// a quoted literal of the script.
	giveScript(projectFile, `require("node:fs").writeFileSync(${JSON.stringify(mark)}, "");`);

	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile);
	await editor.sees("Scene loaded and editor is ready.");
	await editor.select("Ground");
	// The script is listed and its button is enabled, although none of its code has run.
	await editor.page.getByRole("button", { name: "evil.ts", exact: true, disabled: false }).waitFor();
	await editor.tells(/Project saved/, () => editor.keys("Control+S"));
	await editor.screenshot("hostile-addresses");
	// Checked after loading, selecting and saving, so a request from any of these steps would be
	// in the list.
	expect(heard).toEqual([]);
	expect(existsSync(mark) || existsSync(join(projectFile, "../.kvleditor/scripts"))).toBe(false);
	stranger.close();
});

const drawing = (content: string) =>
	`<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 9 9">${content}</svg>`;

/**
 * With 13 levels the last one shows the first 10 to the power of 12 times, from a text of a few
 * kilobytes.
 */
const levels = Array.from({ length: 13 }, (_, index) => `level${index}`);
const group = (id: string, content: string) => `<g id="${id}">${content}</g>`;
const mask = (id: string, content: string) => `<mask id="${id}">${content}</mask>`;

/** Each level shows the one before it ten times. */
function nest(show: (id: string) => string, wrap = group): string {
	// Only level 0 holds a shape. Each later level holds ten references to the one before: level1
	// shows 10 shapes, level2 100, and so on.
	const wrapped = levels.map((id, index) => wrap(id, index === 0 ? '<path d="M0 0H9V9"/>' : show(levels[index - 1]!).repeat(10)));
	return drawing(`<defs>${wrapped.join("")}</defs>${show(levels.at(-1)!)}`);
}

const copies = nest((id) => `<use href="#${id}"/>`);
/**
 * The tag is written with character references, so a search for "<use" in the text misses it,
 * while an XML parser puts it together.
 */
const entities = levels.map((id) => `<!ENTITY ${id} "&#60;u&#115;e href='#${id}'/>">`);

/** Drawings that would hold up the window for hours. */
const heavy = {
	"copies.svg": copies,
	"old copies.svg": nest((id) => `<use xlink:href='#${id}'/>`),
	"escaped.svg": nest((id) => `<use href="#${id.replace("l", "%6c")}"/>`),
	"entities.svg": `<!DOCTYPE svg [${entities.join("")}]>${nest((id) => `&${id};`)}`,
	"masks.svg": nest((id) => `<path d="M0 0H9V9" mask="url('#${id}')"/>`, mask),
	"classes.svg": nest((id) => `<path class="${id}" d="M0 0H9V9"/>`, mask).replace(
		"<defs>",
		`<style>${levels.map((id) => `.${id}{mask:url(#${id})}`).join("")}</style><defs>`,
	),
	"pictures.svg": drawing(`<image width="9" height="9" href="data:image/svg+xml;base64,${btoa(copies)}"/>`),
	"unfinished.svg": copies.replace("</svg>", ""),
	"wide.svg": Buffer.from(`\ufeff<!-- & -->${copies}`, "utf16le"),
};

/**
 * These have many references too, but the shapes they draw stay few: "forest.svg" shows a tree of
 * two leaves 100 times more, 202 leaves in all. "ring.svg" refers to itself, and "percent.svg" has
 * an id that is no valid escape, so decoding it can throw.
 */
const ordinary = {
	"forest.svg": drawing(
		`${group("tree", '<path id="leaf" d="M0 0H1V1"/><use href="#leaf" x="1"/>')}${'<use href="#tree" y="3"/>'.repeat(100)}`,
	),
	"text.svg": drawing(`<path id="a" d="M0 0H1V1"/>${'<use href="#a" x="2"/>'.repeat(20_000)}`),
	"shaded.svg": drawing(
		`<linearGradient id="red"><stop stop-color="red"/></linearGradient><linearGradient id="a" href="#red"/>
		${'<path d="M0 0H9V9" fill="url(#a)"/>'.repeat(5000)}`,
	),
	"styled.svg": drawing(
		`<style>@font-face{font-family:a;src:url(data:font/woff2;base64,AA)}.a,.b{fill:url(#red)}.b{clip-path:url(#part)}</style>
		<linearGradient id="red"><stop stop-color="red"/></linearGradient><clipPath id="part"><path d="M0 0H9V5"/></clipPath>
		${'<path class="b" d="M0 0H9V9"/>'.repeat(5000)}`,
	),
	"percent.svg": drawing('<path id="50%" d="M0 0H9V9"/><use href="#50%" style="fill:#fff;opacity:50%"/>'),
	"ring.svg": drawing(group("ring", '<path d="M0 0H9V9"/><use href="#ring"/>')),
};

test("a drawing of a few lines that repeat each other billions of times has an icon, and the window goes on; others are seen", async () => {
	const editor = await openFixture("empty");
	mkdirSync(join(editor.projectFolder, "assets/drawings"), { recursive: true });
	for (const [name, content] of Object.entries({ ...heavy, ...ordinary })) {
		writeFileSync(join(editor.projectFolder, "assets/drawings", name), content);
	}
	const browser = new AssetsBrowser(editor);
	await browser.browse("assets", "drawings");
	for (const name of Object.keys(ordinary)) {
		const picture = browser.cell(name).locator("img");
		// `complete` is also true for a picture that failed to load; only a natural width above 0
		// shows that it was drawn.
		await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.complete && image.naturalWidth > 0)).toBe(true);
	}
	for (const name of Object.keys(heavy)) {
		// The icon is awaited first. A count of 0 pictures alone would also hold before the cell
		// has been filled.
		await browser.cell(name).locator("svg").waitFor();
		expect(await browser.cell(name).locator("img").count(), name).toBe(0);
	}
});
