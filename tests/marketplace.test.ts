/*
 * Searches and imports assets in the marketplace panel against local services, then checks the
 * files on disk, the scene, the exported game and the messages to the user. `services.spoil` makes
 * one path fail, stall or answer late, and `mend` takes that back. All tests share one project and
 * build on each other: the stone floor that the first one imports and saves is compared, replaced
 * and found again by later ones, and the list of imported folders depends on the tests before it.
 * The last test kills the application and replaces `editor`, so it belongs at the end.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { type Fault, Marketplaces } from "./support/marketplaces.ts";
import { readMiddle } from "./support/read-middle.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

const services = new Marketplaces();
let editor: TestWindow;

beforeAll(async () => {
	await services.start();
	editor = await openFixture("every-kind", { env: services.environment, trust: true });
	await editor.sees("Scene loaded and editor is ready.");
}, 120_000);
afterEach(() => {
	// Repairs come before the check, which throws when there are complaints; otherwise one failing
	// test would leave its faults to the next.
	services.mend();
	expect(services.complaints).toEqual([]);
});
afterAll(() => services.stop());

const choose = (name: string, option: string) =>
	editor.click(editor.page.getByRole("combobox", { name }), editor.page.getByRole("option", { name: option, exact: true }));

async function search(service: string, type: string | null, query: string): Promise<void> {
	await editor.click("Marketplace");
	// The panel keeps its service between searches, so the service is chosen only when it differs.
	if ((await editor.page.getByRole("combobox", { name: "Service" }).textContent()) !== service) {
		await choose("Service", service);
	}
	// Without a type the filter stays as an earlier search left it.
	if (type) {
		await editor.click("Search filters");
		await choose("Asset Type", type);
		// Closes the filters, which would otherwise lie over the panel.
		await editor.keys("Escape");
	}
	await editor.type("Search the marketplace", query);
}

/**
 * The name goes into the pattern as it is, so it must not contain characters with a meaning in
 * regular expressions. When it is left out, the message for any asset will do.
 */
const importAsset = (button = "Import Asset", name = "") =>
	editor.tells(new RegExp(`^Successfully imported ${name}`), () => editor.click(button));

/**
 * A button can get its accessible name from a label alone. The filter also asks for the visible
 * word.
 */
const playButton = () => editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
/** The packages of the project come while its user works, and change its folder. */
const isInstalled = () => expect.poll(() => playButton().isEnabled()).toBe(true);

const assetFolder = (id: string) => join(editor.projectFolder, "assets/polyhaven", id);

/** Names and contents of all files, hidden ones too. */
const readFolder = (folder: string) =>
	readdirSync(folder, { recursive: true, withFileTypes: true })
		.filter((entry) => entry.isFile())
		.map((entry) => join(entry.parentPath, entry.name))
		.sort()
		.map((path) => [path, readFileSync(path, "base64")]);

test("a stone floor comes from the web into the scene, and stays there", async () => {
	expect(services.requests).toEqual([]); // nobody has looked at the panel yet
	await editor.click("Marketplace");
	await editor.sees("Bricks 076 C");
	await search("Poly Haven", "Textures", "rock");
	await editor.sees("1 results on page 1");
	await editor.sees("Powered by Poly Haven");
	await editor.click(editor.page.getByRole("tab", { name: "Decal" })); // as who looks for another material to paint with
	await editor.click("Rock Floor");
	await editor.sees("Worn stones.");
	// Differs from the 1K files that the later tests get without choosing, so the comparison of
	// the file below shows that the choice counts.
	await choose("Quality", "2K");
	await editor.screenshot("marketplace");
	// For the credits of a game, the author's name can be selected. That is no click on it.
	const author = (await editor.page.getByRole("link", { name: "Stone Studio" }).boundingBox())!;
	// The drag runs along the middle of the line and stays one pixel inside both ends, so it
	// covers the whole name without leaving the link.
	const y = author.y + author.height / 2;
	await editor.drag({ x: author.x + 1, y }, { x: author.x + author.width - 1, y });
	expect(await editor.page.evaluate(() => String(getSelection()))).toBe("Stone Studio");
	// A click on an author searches for that name, so an unchanged search text shows that the drag
	// wasn't taken for a click.
	expect(await editor.page.getByLabel("Search the marketplace").inputValue()).toBe("rock");
	await importAsset("Import Asset", "Rock Floor");
	await editor.click("Open Folder");
	await editor.sees("Rock Floor.material");
	await editor.screenshot("marketplace-imported");
	const folder = assetFolder("rock_floor");
	// Sorted by character codes: "." comes before "_", and capitals before small letters. That
	// puts the material first, "N" and "O" before the five maps, and "editor_preview.png" last.
	expect(readdirSync(folder).sort()).toEqual([
		"Rock Floor.material",
		"Rock Floor_NormalParallax.png",
		"Rock Floor_ORM.png",
		...["ao", "diffuse", "displacement", "nor_gl", "rough"].map((map) => `Rock Floor_${map}.jpg`),
		"editor_preview.png",
	]);
	// Byte for byte what the service sent for 2K, so the import neither changed the file nor took
	// another size.
	expect(readFileSync(join(folder, "Rock Floor_ao.jpg"))).toEqual(services.files.get("rock_ao_2k.jpg"));

	const viewport = await Viewport.of(editor);
	const getName = () => viewport.editor.evaluate(({ layout }) => layout.preview.scene!.getMeshByName("Ground")?.material?.name);
	// `as const` makes this a tuple of three numbers that can't be changed; the spread passes on a
	// changeable copy.
	const position = [200, 0, -400] as const;
	await viewport.dropAssets([...position], join(folder, "Rock Floor.material"));
	await expect.poll(getName).toBe("Rock Floor");
	await viewport.drawn(10);
	await editor.screenshot("marketplace-dressed");
	const [red, green, blue] = await viewport.color([...position]);
	// Only the order of the channels is checked, because the exact values depend on the light.
	expect(red).toBeGreaterThan(green);
	expect(green).toBeGreaterThan(blue);
	await editor.keys("Control+Z");
	await expect.poll(getName).not.toBe("Rock Floor");
	// Undo takes the material off the mesh but must leave the imported file alone, or redo would
	// have nothing to put back.
	expect(existsSync(join(folder, "Rock Floor.material"))).toBe(true);
	await editor.keys("Control+Y");
	await expect.poll(getName).toBe("Rock Floor");
	await editor.save();

	// Games get it, too.
	await editor.keys("Control+G");
	const exported = join(editor.projectFolder, "public/scene");
	// The scene file and the pictures are written at different moments, so each is awaited by
	// itself.
	await expect.poll(() => existsSync(join(exported, "main.korvale"))).toBe(true);
	const { materials } = editor.readJson<{ materials: { name: string; albedoTexture: { name: string } }[] }>("public/scene/main.korvale");
	const floor = materials.find(({ name }) => name === "Rock Floor");
	await expect.poll(() => existsSync(join(exported, floor!.albedoTexture.name))).toBe(true);
	await expect.poll(() => readdirSync(join(exported, "assets/polyhaven/rock_floor")).length).toBeGreaterThan(2);
});

test("whatever fails, the user reads what and why, and an earlier import stays as it was", async () => {
	await search("Poly Haven", "Textures", "rock");
	await editor.click("Rock Floor");
	// Packages that arrive after the snapshot would look like leftovers of a failed import.
	await isInstalled();
	const before = readFolder(editor.projectFolder);
	// Three kinds of failure: a status that says so, a body that ends too soon, and a complete
	// answer with the wrong content, which only the checksum gives away.
	const faults: [string, Fault, RegExp][] = [
		["/files/rock_nor_1k.jpg", 404, /"Rock Floor_nor_gl.jpg" can't be loaded: 127.0.0.1 answered 404/],
		["/files/rock_nor_1k.jpg", "cut off", /127.0.0.1 broke off/],
		["/files/rock_nor_1k.jpg", "a web page", /sent a file with a wrong checksum/],
	];
	for (const [path, fault, message] of faults) {
		services.spoil(path, fault);
		await editor.tells(message, () => editor.click("Import Asset"));
		// The whole project is compared, not just the asset's folder, so temporary files left
		// anywhere would be noticed.
		expect(readFolder(editor.projectFolder)).toEqual(before);
		services.mend();
	}
	// The download stalls halfway, so the import is sure to be still running when "Abort" is
	// clicked.
	services.spoil("/files/rock_nor_1k.jpg", "silent in the middle");
	await editor.tells("Import of Rock Floor was cancelled and cleaned up.", () => editor.click("Import Asset", "Abort"));
	expect(readFolder(editor.projectFolder)).toEqual(before);
});

test("links that have expired are asked for anew; replaced files are in the trash", async () => {
	services.expireLinks();
	const picture = join(assetFolder("rock_floor"), "Rock Floor_ao.jpg");
	// Different content makes sure that there is something to replace, and that the replaced file
	// can be looked for in the trash.
	writeFileSync(picture, "of an older version");
	await importAsset("Import Asset", "Rock Floor");
	expect(readFileSync(picture)).toEqual(services.files.get("rock_ao_1k.jpg"));
	const trash = readdirSync(join(editor.application.folder, "home/data/Trash/files"));
	expect(trash).toContain("Rock Floor_ao.jpg");
	expect(trash).not.toContain("editor_preview.png");

	services.spoil("/asset_img/thumbs/rock_floor.png", "a web page");
	// The thumbnail is the only thing broken here. It must not fail the import, nor may the web
	// page end up as the preview.
	await importAsset("Import Asset", "Rock Floor");
	expect(readFileSync(join(assetFolder("rock_floor"), "editor_preview.png"))).toEqual(services.files.get("bricks.png"));
});

test("a sky lights as its source does, and models stand dressed in the scene", async () => {
	await search("Poly Haven", "HDRIs", "");
	await editor.click("Evening Sky");
	await editor.sees("Lens, Print");
	// Four imports of one sky: two formats, each converted and as it is. The converted files keep
	// the full name of their source, so "evening_sky.hdr.env" and "evening_sky.exr.env" don't
	// overwrite each other.
	await importAsset("Import as Env");
	await choose("Format", "EXR");
	await importAsset("Import as Env");
	await importAsset("Import Asset");
	await choose("Format", "HDR");
	await importAsset("Import Asset");
	await editor.click("Open Folder");
	const browser = new AssetsBrowser(editor);
	await expect
		.poll(() => browser.names())
		.toEqual(["editor_preview.png", "evening_sky.exr", "evening_sky.exr.env", "evening_sky.hdr", "evening_sky.hdr.env"]);
	const dialog = editor.page.getByRole("alertdialog");
	const colors: number[][] = [];
	for (const name of ["evening_sky.hdr", "evening_sky.hdr.env", "evening_sky.exr.env"]) {
		await browser.cell(name).dblclick();
		// The dialog shows its progress bar while it loads; a picture taken earlier would show no
		// sky.
		await dialog.getByRole("progressbar").waitFor({ state: "detached" });
		// Even after loading, the first frame may come later, so the red in the middle has to rise
		// above 20 before the colour is taken.
		await expect.poll(async () => (await readMiddle(await dialog.locator("canvas").screenshot()))[0]!).toBeGreaterThan(20);
		// Steps of 8 forgive small differences between the formats: 200 and 203 both become 25.
		colors.push((await readMiddle(await dialog.locator("canvas").screenshot())).map((value) => Math.round(value / 8)));
		await editor.screenshot(`marketplace-${name}`);
		await editor.click("Continue");
	}
	expect(colors[1]).toEqual(colors[0]);
	expect(colors[2]).toEqual(colors[0]);

	await search("Poly Haven", "Models", "armchair");
	await editor.click("Armchair");
	await importAsset("Import Asset");
	const viewport = await Viewport.of(editor);
	await viewport.dropAssets([0, 0, 0], join(assetFolder("armchair"), "armchair.gltf"));
	// Counts textures by the end of their path, so only the picture from the imported folder is
	// taken into account.
	const countDressed = () =>
		viewport.editor.evaluate(
			({ layout }) => layout.preview.scene!.textures.filter(({ name }) => name.endsWith("armchair/textures/armchair_diff.png")).length,
		);
	await expect.poll(countDressed).toBeGreaterThan(0);
	await viewport.drawn(10);
	await editor.screenshot("marketplace-armchair");
});

test("several imports go on side by side, each asset once, and a save takes in nothing unfinished", async () => {
	// The function given to a promise runs at once, so `release` already holds the real resolver
	// when the faults are set up below.
	let release = () => {};
	const isReleased = new Promise<void>((resolve) => {
		release = resolve;
	});
	for (const file of ["rock_nor_1k.jpg", "evening_sky_1k.hdr"]) {
		// The answer is held back until `release` is called, which keeps both imports unfinished
		// for as long as the test needs them.
		services.spoil(`/files/${file}`, (response, content) => void isReleased.then(() => response.end(content)));
	}
	const start = async (type: string, name: string) => {
		await search("Poly Haven", type, "");
		await editor.click(name);
		// The description belongs to the asset just clicked. Without waiting for it, the import
		// could still go to the one shown before.
		await editor.sees(type === "Textures" ? "Worn stones." : "Lens, Print");
		await editor.click("Import Asset");
	};
	await start("Textures", "Rock Floor");
	await start("HDRIs", "Evening Sky");
	await editor.tells("Failed to import Rock Floor: Download already in progress for this asset.", () => start("Textures", "Rock Floor"));
	// Saved while both downloads hang, to show that a save in between neither disturbs them nor
	// takes in their unfinished files.
	await editor.save();
	// Both messages are awaited before the downloads are released, so it doesn't matter which
	// import ends first.
	await editor.tells("Successfully imported Rock Floor", () => editor.tells("Successfully imported Evening Sky", async () => release()));
	// `readdirSync` lists hidden names as well, so a leftover working folder would show up here.
	// "armchair" comes from an earlier test.
	expect(readdirSync(assetFolder("")).sort()).toEqual(["armchair", "evening_sky", "rock_floor"]);
});

test("a game that takes timers and requests away disturbs no import", async () => {
	mkdirSync(join(editor.projectFolder, "src"), { recursive: true });
	writeFileSync(
		join(editor.projectFolder, "src/wild.ts"),
		`export default class Wild {
			onStart() {
				globalThis.fetch = () => { throw new Error("No requests here."); };
				globalThis.setTimeout = () => 0;
				globalThis.setInterval = () => 0;
				console.log("wild", "and loose");
			}
		}`,
	);
	const viewport = await Viewport.of(editor);
	// Ties the script to the ground by its metadata, so that it runs when the game is played.
	await viewport.editor.evaluate(({ layout }) => {
		const scripts = [{ _id: "wild", key: "wild.ts", enabled: true, debugOnly: false, values: {} }];
		layout.preview.scene!.getMeshByName("Ground")!.metadata = { scripts };
	});
	await editor.save();
	await isInstalled();
	await playButton().click();
	await editor.click("Console");
	// The script logs this after replacing the three functions, so from here on the import runs
	// with them gone.
	await editor.sees("wild and loose");
	await search("Poly Haven", "Textures", "rock");
	await editor.click("Rock Floor");
	await importAsset("Import Asset", "Rock Floor");
	await editor.click("Stop");
	await playButton().waitFor();
});

// Turns pages over 51 results, 20 + 20 + 11, so the third page is the last. Faults are put on the
// way back to see that a failed turn changes neither the page nor its results, and late answers
// are provoked to see that an outdated one is dropped.
test("pages turn there and back, and only the newest search shows", async () => {
	await search("Poly Haven", "Models", "chair");
	await editor.sees("20 results on page 1");
	await editor.click("Next");
	await editor.sees("20 results on page 2");
	await editor.click("Next");
	await editor.sees("11 results on page 3");
	expect(await editor.page.getByRole("button", { name: "Next" }).isDisabled()).toBe(true);
	services.spoil("/assets", 500);
	await editor.click("Previous");
	await editor.sees(/Marketplace search failed: Poly Haven is not available: 127.0.0.1 answered 500/);
	await editor.sees("11 results on page 3");
	services.spoil("/assets", (response) => void response.destroy());
	await editor.click("Previous");
	await editor.sees("No connection to Poly Haven.");
	await editor.sees(/Marketplace search failed: Poly Haven is not available: 127.0.0.1 can't be reached/); // on the console
	services.mend();
	await editor.click("Previous");
	// Two turns have failed since page 3. Arriving on page 2 shows that they weren't counted.
	await editor.sees("20 results on page 2");
	await editor.click("Previous");
	await editor.sees("20 results on page 1");
	expect(await editor.page.getByRole("button", { name: "Previous" }).isDisabled()).toBe(true);

	// The answer to this one comes when another service has answered already.
	services.spoil("/assets", (response, content) => void setTimeout(() => response.end(content), 1500));
	await editor.type("Search the marketplace", "arm");
	await editor.sees("20 results on page 1");
	await choose("Service", "Sketchfab");
	await editor.type("Search the marketplace", "");
	await editor.sees("Wooden Chair");
	// Longer than the 1.5 seconds by which the old answer is delayed, so it has arrived by now and
	// must not have replaced the newer results.
	await editor.page.waitForTimeout(2000);
	await editor.sees("2 results on page 1");
	await editor.sees("Wooden Chair");
	await editor.click("Search filters");
	await editor.type("Min Faces", "150");
	// The filter must reach the service itself; shortening the list in the panel wouldn't be
	// enough.
	await expect.poll(() => services.requests.at(-1)).toContain("min_face_count=150");
	await editor.keys("Escape");
});

test("of many quick clicks the last one shows", async () => {
	await search("Poly Haven", "Models", "chair ");
	await editor.sees("Chair 9");
	for (let index = 0; index < 10; index++) {
		const answer = JSON.stringify({ name: `Chair ${index}`, description: `Number ${index}` });
		// The earlier the click, the longer the wait: 1500 ms for chair 0, down to 600 ms for
		// chair 9. Answers to older clicks can thus arrive after the newest one.
		services.spoil(`/info/chair_${index}`, (response) => void setTimeout(() => response.end(answer), 1500 - index * 100));
		services.spoil(`/files/chair_${index}`, (response) => void response.end("{}"));
	}
	for (let index = 0; index < 10; index++) {
		await editor.page.getByTestId("marketplace-grid").getByText(`Chair ${index}`, { exact: true }).click();
	}
	await editor.sees("Number 9");
	// Chair 0 has the longest delay, 1500 ms from its click, so after this pause no answer is
	// outstanding.
	await editor.page.waitForTimeout(1500);
	expect(await editor.page.getByText(/^Number /).allTextContents()).toEqual(["Number 9"]);
	await editor.click("Unknown"); // its author
	expect(await editor.page.getByLabel("Search the marketplace").inputValue()).toBe("Unknown");
	await editor.sees(/Try searching for something/);
});

test("downloads go where the user says, and outside the project only after they were asked", async () => {
	const { application, page } = editor;
	const outside = join(application.folder, "downloads");
	mkdirSync(outside);
	// The link lies inside the project but leads out of it, so a check of the written path alone
	// would let downloads through.
	symlinkSync(outside, join(editor.projectFolder, "linked"));
	await search("Poly Haven", "Textures", "rock");
	await editor.click("Rock Floor");
	await editor.sees("Worn stones.");
	const setRoot = async (root: string) => {
		await editor.click("Marketplace Settings");
		await page.getByLabel("Download Path").fill(root);
		// Read before the dialog closes, since its text is gone afterwards.
		const text = await page.getByRole("alertdialog").textContent();
		await editor.screenshot("marketplace-settings");
		await editor.click("Close");
		return text;
	};
	const warning = 'Games only contain files from the folder "assets".';
	expect(await setRoot("assets/bought")).not.toContain(warning);
	// The path is shown as it was typed, but the files land in "textures", as "more/.." cancels
	// itself out. The warning follows directly because `textContent` adds no space.
	expect(await setRoot("more/../textures")).toContain(`[ProjectRoot]/more/../textures/[Provider]/[AssetID]${warning}`);
	await importAsset();
	expect(existsSync(join(editor.projectFolder, "textures/polyhaven/rock_floor/Rock Floor.material"))).toBe(true);

	await setRoot("linked");
	// The answer is prepared before the click that brings up the question, and the promise yields
	// what was asked.
	const refused = application.dialogs.answerNext(false);
	await editor.tells(/you have not allowed downloads there/, () => editor.click("Import Asset"));
	// The question must name the real folder, not the link, so that users know where the files
	// would go.
	expect(await refused).toContain(outside);
	expect(readdirSync(outside)).toEqual([]);

	expect(await setRoot(outside)).toContain(`${outside}/[Provider]/[AssetID]`);
	const allowed = application.dialogs.answerNext(true);
	await importAsset();
	await allowed;
	const material = JSON.parse(readFileSync(join(outside, "polyhaven/rock_floor/Rock Floor.material"), "utf8"));
	// Outside the project there is no path relative to it, so the material names its picture by
	// the full path.
	expect(material.albedoTexture.name).toBe(join(outside, "polyhaven/rock_floor/Rock Floor_diffuse.jpg"));
	// Nobody is asked again.
	await setRoot("linked");
	await importAsset();
	// The last test looks for its files in the usual folder again, so the setting must not stay
	// changed.
	await setRoot("");
});

test("the tab closes and comes back by its menu", async () => {
	const tab = editor.page.locator(".flexlayout__tab_button", { hasText: "Marketplace" });
	await editor.click("Views");
	await editor.page.getByRole("menuitemcheckbox", { name: "Marketplace", checked: true }).click();
	await expect.poll(() => tab.count()).toBe(0);
	await editor.click("Views");
	await editor.page.getByRole("menuitemcheckbox", { name: "Marketplace", checked: false }).click();
	await expect.poll(() => tab.count()).toBe(1);
	// Waits for the tab to be gone before reopening it, which also proves that the step before
	// really closed it.
	const bringBack = async () => {
		await expect.poll(() => tab.count()).toBe(0);
		await editor.click("Views");
		await editor.page.getByRole("menuitemcheckbox", { name: "Marketplace", checked: false }).click();
		await expect.poll(() => tab.count()).toBe(1);
	};
	await tab.locator(".flexlayout__tab_button_trailing").click();
	await bringBack();
	// On and off again.
	for (let change = 0; change < 2; change++) {
		await editor.click("Edit", "Preferences...", "Enable experimental features", "Close");
		await bringBack();
	}
});

test("after a kill in the middle of an import, the next opening finds the project as it was", async () => {
	await search("Poly Haven", "Textures", "rock");
	await editor.click("Rock Floor");
	await editor.sees("Worn stones.");
	const before = readFolder(assetFolder(""));
	await choose("Quality", "2K");
	// This file never arrives completely, so the kill is certain to hit an unfinished import.
	services.spoil("/files/rock_nor_2k.jpg", "silent in the middle");
	await editor.click("Import Asset");
	// A hidden entry shows that the import has begun to write. Killed any earlier, it would leave
	// nothing to clean up.
	await expect.poll(() => readdirSync(assetFolder("")).filter((name) => name.startsWith("."))).toHaveLength(1);
	const readLayout = () => editor.page.evaluate(() => localStorage.getItem("korvale-editor-layout"));
	const previous = await readLayout();
	await editor.click("Console");
	// The layout is stored some time after the click. The kill must wait for it, or the next start
	// could show the marketplace at once and send requests.
	await expect.poll(readLayout).not.toBe(previous);
	editor.application.process.kill("SIGKILL");
	await editor.application.stop();
	// Counted once the application is gone, so no request of the old session can slip in between.
	const asked = services.requests.length;
	await editor.application.start({ args: [editor.projectFile], env: services.environment });
	editor = await editor.application.editor(editor.projectFile);
	await editor.sees("Scene loaded and editor is ready.");
	// Polled, as the unfinished import may be cleared away only after the scene is ready.
	await expect.poll(() => readFolder(assetFolder(""))).toEqual(before);
	expect(services.requests.length, "the tab is there, and nobody has looked at it").toBe(asked);
	const viewport = await Viewport.of(editor);
	const getName = () => viewport.editor.evaluate(({ layout }) => layout.preview.scene!.getMeshByName("Ground")?.material?.name);
	// The material was saved with the scene in the first test and must have survived both the
	// broken import and the kill.
	expect(await getName()).toBe("Rock Floor");
	await viewport.drawn(10);
	await editor.screenshot("marketplace-reopened");
});
