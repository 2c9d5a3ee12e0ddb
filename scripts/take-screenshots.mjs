// `node scripts/take-screenshots.mjs [folder] [name …]`: takes screenshots of the panels and the most important dialogs, in both
// themes and two window sizes. Compare them before and after changes of the design. Default folder: build/screenshots.
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { openEditor } from "../bench/application/open-editor.mjs";
import { buildApplication } from "./build.mjs";
import { installMissing } from "./install.mjs";

/**
 * The first ".." only takes away the file name and the second one "scripts", which leaves the
 * folder above.
 */
const top = join(fileURLToPath(import.meta.url), "../..");
const sizes = [
	{ width: 1280, height: 720 },
	{ width: 1920, height: 1080 },
];
/**
 * `find` joins these with "or", so a step gives just the name that is on the screen, whether it
 * belongs to a tab, a tree row or a menu entry.
 */
const roles = ["button", "menuitem", "tab", "treeitem", "option", "combobox", "checkbox"];

/** The control with this name, or else the text itself. */
const find = (page, name) =>
	roles
		.map((role) => page.getByRole(role, { name, exact: true }))
		.reduce((all, next) => all.or(next))
		.or(page.getByText(name, { exact: true }))
		.filter({ visible: true })
		.first();

/**
 * Makes a step from names that are clicked in order. A click waits for its control to appear, so
 * "Edit", "Preferences..." needs no pause between the menu and its entry.
 */
const press =
	(...names) =>
	async (page) => {
		for (const name of names) {
			await find(page, name).click();
		}
	};
const pressKeys = (keys) => (page) => page.keyboard.press(keys);
const chooseFromMenu =
	(name, ...items) =>
	async (page) => {
		await find(page, name).click({ button: "right" });
		await pressItems(page, items);
	};
/** An empty area of the panel. */
const chooseInFolder =
	(...items) =>
	async (page) => {
		await press("Assets Browser")(page);
		// In pixels of the page: if the list starts at x = 300 and is 900 wide, the click lands at
		// x = 1184, close to its upper right corner.
		const { x, y, width } = await page.getByTestId("assets-browser").getByRole("listbox").boundingBox();
		await page.mouse.click(x + width - 16, y + 4, { button: "right" });
		await pressItems(page, items);
	};
async function pressItems(page, items) {
	for (const item of items) {
		await page.getByRole("menu").getByText(item, { exact: true }).click();
	}
}
// On the thumbnail, because a double click on the name renames the asset.
const openFile = (name) => (page) => page.locator(`[data-selectable-key$="/${name}"]`).dblclick({ position: { x: 48, y: 30 } });
/**
 * Selects nothing itself, but scrolls what the inspector already shows. After "inspector-mesh"
 * that is "Twin", so the order in the table matters.
 */
const showProperty = (title) => (page) =>
	page
		.getByTestId("inspector")
		.getByText(title, { exact: true })
		.first()
		.evaluate((element) => element.scrollIntoView());

/** Closes everything that the previous screenshot has opened. */
async function leave(page) {
	await page.keyboard.press("Escape");
	await page.waitForTimeout(300);
	// Escape may have closed everything by now. What still stands is left through its button, and
	// with several dialogs the last one in the page counts.
	const dialog = page.getByRole("dialog").or(page.getByRole("alertdialog")).last();
	const button = dialog.getByRole("button", { name: /^(Close|Cancel|Continue)$/ }).first();
	// `isVisible` answers at once instead of waiting, so a step without a dialog costs no timeout
	// here.
	if (await button.isVisible()) {
		await button.click();
	}
}

/** If this takes longer, the screenshot shows the current state. Panels that nobody has opened yet go on loading. */
const isAtRest = (page) =>
	page
		.getByLabel(/^(Loading|Busy)$/)
		.or(page.getByRole("progressbar"))
		.filter({ visible: true })
		.first()
		.waitFor({ state: "detached", timeout: 20_000 })
		.catch(() => {});

/** Name of the screenshot, steps before it, steps after it. */
const screenshots = {
	template: [["first-scene", press("box")]],
	"every-kind": [
		["inspector-mesh", press("Twin")],
		["inspector-material", showProperty("Material")],
		["inspector-light", press("Sun")],
		["inspector-sprites", press("Birds")],
		["inspector-scene", press("Scene")],
		["decals", press("Decal"), press("Entity")],
		["console", press("Console")],
		["animations", press("Animations")],
		["terminal", press("Terminal"), press("Assets Browser")],
		["assets", press("Assets Browser", "assets")],
		["menu-file", press("File"), leave],
		["menu-graph", chooseFromMenu("Twin"), leave],
		["menu-viewport", press("Options"), leave],
		["dialog-preferences", press("Edit", "Preferences..."), leave],
		["dialog-project", press("Edit", "Project..."), leave],
		["dialog-commands", pressKeys("Control+P"), leave],
		["dialog-generate", press("File", "Generate All Scenes and Assets..."), leave],
		["dialog-new-scene", chooseInFolder("Add", "Scene"), leave],
		["dialog-clone-material", chooseFromMenu("yellow.material", "Clone..."), leave],
		["viewer-material", openFile("yellow.material"), leave],
		["viewer-model", openFile("house.glb"), leave],
		[
			"assistant",
			press("Edit", "Preferences...", "Enable experimental features", "Close", "AI Assistant", "Trust project"),
			press("AI Assistant"),
		],
	],
	dashboard: [
		["dashboard", async () => {}],
		["dashboard-preferences", press("Preferences"), leave],
		["dashboard-create", press("Create project"), leave],
	],
};

const [target, ...wanted] = process.argv.slice(2);
/**
 * A part of the name is enough: "material" takes "inspector-material", "dialog-clone-material" and
 * "viewer-material". Names can only follow a folder, because the first argument is always the
 * target.
 */
const isWanted = ([name]) => wanted.length === 0 || wanted.some((text) => name.includes(text));

function makeProject(name, folder) {
	if (name === "template") {
		cpSync(join(top, "templates/shared"), folder, { recursive: true });
		// Comes second, so that its files replace shared ones of the same path.
		cpSync(join(top, "templates/vanillajs"), folder, { recursive: true });
		return;
	}
	// Also for "dashboard", whose screenshots start from an open editor too.
	cpSync(join(top, "tests/fixtures/every-kind"), folder, { recursive: true });
	const assets = join(folder, "assets");
	const models = join(top, "packages/korvale-loaders/src/fixtures");
	// The steps open "house.glb" and "yellow.material" by these names, so a change here needs one
	// in the table.
	cpSync(join(models, "packed-house.glb"), join(assets, "house.glb"));
	cpSync(join(models, "box-textured.glb"), join(assets, "box.glb"));
	const yellow = {
		customType: "KORVALE.PBRMaterial",
		name: "yellow",
		id: "yellow",
		albedoColor: [0.9, 0.6, 0.1],
		metallic: 0,
		roughness: 0.5,
	};
	writeFileSync(join(assets, "yellow.material"), JSON.stringify(yellow));
}

/**
 * Writes four pictures for each wanted entry, such as "console-dark-1280.png" and
 * "console-light-1920.png". What an entry opens stays open for all four. The window isn't set
 * back, so the next entry opens in the large size and the light theme.
 */
async function takeScreenshots(page, steps, folder) {
	for (const [name, open, close] of steps.filter(isWanted)) {
		try {
			await open(page);
			await isAtRest(page);
			for (const size of sizes) {
				await page.setViewportSize(size);
				for (const theme of ["dark", "light"]) {
					// Switches the class on the page itself, which needs no way through the
					// preferences and leaves the open menu or dialog alone.
					await page.evaluate((isDark) => document.documentElement.classList.toggle("dark", isDark), theme === "dark");
					await page.waitForTimeout(700);
					await page.screenshot({ path: join(folder, `${name}-${theme}-${size.width}.png`) });
				}
			}
			await close?.(page);
		} catch (error) {
			// One entry that fails doesn't stop the others. The split gives an array with just the
			// first line, which the template turns into text.
			console.log(`${name}: ${error.message.split("\n", 1)}`);
			await leave(page);
		}
	}
}

await installMissing();
/**
 * With KORVALE_BUILD set, that build is used and none is made.
 */
const build = process.env.KORVALE_BUILD ?? (await buildApplication());
const folder = resolve(target ?? join(top, "build/screenshots"));
mkdirSync(folder, { recursive: true });
// A project without a wanted screenshot is left out here, before an editor starts for it.
for (const [name, steps] of Object.entries(screenshots).filter(([, steps]) => steps.some(isWanted))) {
	// A new folder for each project, so that files changed by the steps of one don't show up in
	// the next.
	const home = mkdtempSync(join(tmpdir(), "korvale-screenshots-"));
	makeProject(name, join(home, "project"));
	const { page, end } = await openEditor(build, home);
	page.setDefaultTimeout(60_000);
	// During a transition, a colour is neither the old nor the new one.
	await page.emulateMedia({ reducedMotion: "reduce" });
	try {
		await press("Not now")(page);
		// Counts from 0, so this waits for the third row of the graph, a sign that the scene has
		// arrived there.
		await page.getByTestId("graph").getByRole("treeitem").nth(2).waitFor();
		if (name === "dashboard") {
			// The pattern takes the rest of the address along: "editor.html?a=1" becomes
			// "dashboard.html", without the query.
			await page.goto(page.url().replace(/editor\.html.*/, "dashboard.html"));
		}
		await takeScreenshots(page, steps, folder);
	} finally {
		await end();
	}
	// Only after `end`, as Windows refuses to delete files that are in use. The retries cover
	// locks that last a little longer.
	rmSync(home, { recursive: true, force: true, maxRetries: 5 });
}
console.log(`The screenshots are in ${folder}.`);
process.exit(0);
