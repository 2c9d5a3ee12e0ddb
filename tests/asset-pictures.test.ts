/*
 * Runs the whole application on a project folder filled with materials, models, images and a menu,
 * and checks which pictures the cells of the assets browser show. The files are written before the
 * start; later steps change them on disk and wait for the pictures to follow. One window and one
 * folder serve the whole test, so the order counts: wide.png has to stay 1000 by 600 until its
 * size was read, and only then is it resized. Colors are compared with margins, because the
 * pictures are rendered.
 */
import { copyFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { TestApplication } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { convertedLetters } from "./support/converted-letters.ts";
import { letterAsObj, letterAsStl } from "./support/letter-f.ts";
import { readMiddle } from "./support/read-middle.ts";
import { Viewport } from "./support/viewport.ts";

/**
 * The id and the number both come from the color, so two materials don't clash: [1, 0, 0] gives
 * "m1,0,0" and 901, [0, 1, 0] gives "m0,1,0" and 900.
 */
const material = (albedo: number[]) =>
	JSON.stringify({
		customType: "KORVALE.PBRMaterial",
		id: `m${albedo}`,
		name: "m",
		uniqueId: 900 + albedo[0]!,
		albedoColor: albedo,
		metallic: 0,
		roughness: 1,
	});

/** One red pixel. */
const storedImage =
	"data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==";

test("materials and models are pictures of themselves, open in viewers, and images are cropped to smaller sizes", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("empty");
	const assets = join(dirname(projectFile), "assets");
	mkdirSync(assets, { recursive: true });
	writeFileSync(join(assets, "red.material"), material([1, 0, 0]));
	writeFileSync(join(assets, "green.material"), material([0, 1, 0]));
	writeFileSync(join(assets, "blend.material"), '{ "customType": "KORVALE.GradientMaterial", "name": "Blend" }');
	writeFileSync(join(assets, "letter.stl"), letterAsStl(1));
	// Percent sign, space and hash have a meaning of their own in URLs, so this name only works if
	// it is escaped on its way to the renderer.
	writeFileSync(join(assets, "50% #1.fbx"), convertedLetters[".fbx"]!);
	// "WIDE.PNG" differs in case from the file on disk and has to be found all the same, while
	// late.png doesn't exist yet.
	for (const [name, image] of Object.entries({ painted: "WIDE.PNG", late: "late.png" })) {
		// Gives each corner of a face the only texture coordinate: "f 1 2 3" becomes "f 1/1 2/1
		// 3/1". The lookbehind keeps the replacement to lines that begin with "f".
		writeFileSync(join(assets, `${name}.obj`), `vt 0 0\n${letterAsObj(1, `${name}.mtl`).replaceAll(/(?<=^f.*) (\d+)/gm, " $1/1")}`);
		writeFileSync(join(assets, `${name}.mtl`), `newmtl ink\nmap_Kd ${image}\n`);
	}
	writeFileSync(join(assets, "broken.glb"), "no model");
	writeFileSync(
		join(assets, "wide.png"),
		await sharp({ create: { width: 1000, height: 600, channels: 3, background: "blue" } })
			.png()
			.toBuffer(),
	);
	writeFileSync(
		join(assets, "menu.gui"),
		JSON.stringify({ name: "Main menu", uniqueId: 4711, guiType: "fullscreen", content: {}, base64String: storedImage }),
	);
	await application.start({ args: [projectFile] });
	const window = await application.editor(projectFile);
	const browser = new AssetsBrowser(window);
	await browser.cell("assets").waitFor();
	await browser.browse("assets");

	// broken.glb is left out on purpose: it must not get a picture, which is checked once the
	// others are there.
	for (const name of ["50% #1.fbx", "blend.material", "green.material", "late.obj", "letter.stl", "painted.obj", "red.material"]) {
		await browser.cell(name).locator("img").waitFor({ timeout: 60_000 });
	}
	const getThumbnail = async (name: string) => {
		const url = await browser.cell(name).locator("img").getAttribute("src");
		return Buffer.from(url!.split(",")[1]!, "base64");
	};
	const readThumbnail = async (name: string) => readMiddle(await getThumbnail(name));
	const [red, green] = [await readThumbnail("red.material"), await readThumbnail("green.material")];
	expect(red[0]).toBeGreaterThan(red[1]! + 50);
	expect(green[1]).toBeGreaterThan(green[0]! + 50);
	expect(await readThumbnail("letter.stl")).not.toEqual(red);
	expect(await readThumbnail("50% #1.fbx")).not.toEqual(await readThumbnail("letter.stl"));
	const isBlue = async (name: string) => {
		const [red, , blue] = await readThumbnail(name);
		return blue! > red! + 50;
	};
	expect([await isBlue("painted.obj"), await isBlue("late.obj")]).toEqual([true, false]);
	copyFileSync(join(assets, "wide.png"), join(assets, "late.png"));
	await browser.choose("Refresh");
	// The fallback is the opposite of the value that is waited for, here and below, so a picture
	// that can't be read at the moment never passes as the result.
	await expect.poll(() => isBlue("late.obj").catch(() => false), { timeout: 60_000 }).toBe(true);
	// The picture was blue before, so only a model that is rendered again with the new image turns
	// red.
	await sharp({ create: { width: 8, height: 8, channels: 3, background: "#f00" } }).toFile(join(assets, "late.png"));
	await browser.choose("Refresh");
	await expect.poll(() => isBlue("late.obj").catch(() => true), { timeout: 60_000 }).toBe(false);
	// In a scene's units: 10 cm.
	writeFileSync(join(assets, "waves.material"), '{ "customType": "KORVALE.WaterMaterial", "name": "Waves", "waveHeight": 10 }');
	await browser.cell("waves.material").locator("img").waitFor();
	const waves = await getThumbnail("waves.material");
	// The top 20 rows have to be nearly black while the middle is blue, so the waves stay out of
	// the upper edge. Alpha is removed first, as its 255 would count as the maximum.
	const above = await sharp(waves).removeAlpha().extract({ left: 0, top: 0, width: 256, height: 20 }).raw().toBuffer();
	expect([Math.max(...above) < 10, (await readMiddle(waves))[2]! > 50]).toEqual([true, true]);
	// A menu brings its own picture, which is shown unchanged instead of a rendered one.
	expect(await browser.cell("menu.gui").locator("img").getAttribute("src")).toBe(storedImage);
	expect(await browser.cell("broken.glb").locator("img").count()).toBe(0);
	const cache = join(dirname(projectFile), ".kvleditor/.assets-thumbnail-cache.json");
	await expect.poll(() => existsSync(cache) && Object.keys(JSON.parse(readFileSync(cache, "utf8")))).toContain("assets/red.material");

	const dialog = window.page.getByRole("alertdialog");
	await browser.cell("red.material").dblclick();
	await expect.poll(async () => (await readMiddle(await dialog.locator("canvas").screenshot()))[0]!).toBeGreaterThan(80);
	await (await Viewport.of(window)).rests();
	await dialog.getByText("Continue").click();
	await browser.cell("broken.glb").dblclick();
	await dialog.getByRole("alert").waitFor();
	await dialog.getByText("Continue").click();

	const inspector = window.page.getByTestId("inspector");
	await browser.cell("wide.png").dblclick();
	await inspector.getByText("1000px").waitFor();
	await browser.cell("wide.png").click({ button: "right" });
	await window.page.getByRole("menu").getByText("Resize", { exact: true }).click();
	await window.page.getByText("128x128", { exact: true }).click();
	// A file that is read while it is being written has no metadata. That gives undefined, and the
	// poll goes on until the height is 128.
	await expect
		.poll(
			async () =>
				(
					await sharp(readFileSync(join(assets, "wide.png")))
						.metadata()
						.catch(() => null)
				)?.height,
		)
		.toBe(128);
	// Resizing overwrites the file, so the former one, still 600 high, has to lie in the trash.
	const original = join(application.folder, "home/data/Trash/files/wide.png");
	expect((await sharp(readFileSync(original)).metadata()).height).toBe(600);
	await browser.cell("wide.png").dblclick();
	// Width and height both read 128px now, hence two matches; an inspector that kept the old
	// picture would show none.
	await expect.poll(() => inspector.getByText("128px").count()).toBe(2);

	await (await Viewport.of(window)).dropAssets([0, 0, 0], join(assets, "menu.gui"));
	const row = window.page.getByTestId("graph").getByText("Main menu", { exact: true });
	await row.waitFor();
	await window.keys("Control+Z");
	await row.waitFor({ state: "detached" });
});
