/*
 * Changes asset files on disk while an editor window is open, then polls the live scene and counts
 * console messages to see what was read again. One window, agent panel, viewport and assets
 * browser are opened in the setup and shared, so the tests depend on their order: the second makes
 * the folder into which the fourth moves the image, and the roughness a test leaves is where the
 * next begins. File helpers go through the disk and the roughness helpers through the running
 * scene, which lets a test hold the two apart as an unsaved edit.
 */
import { appendFileSync, copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { PBRMaterial, PlainRecord, Texture } from "korvale";
import type { AdvancedDynamicTexture } from "korvale-gui";
import sharp from "sharp";
import { beforeAll, expect, test } from "vitest";
import { AssistantPanel, everyTool, installAgent } from "./support/agents.ts";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

const models = fileURLToPath(new URL("../packages/korvale-loaders/src/fixtures", import.meta.url));
let editor: TestWindow;
let assistant: AssistantPanel;
let viewport: Viewport;
let browser: AssetsBrowser;

const pathOf = (name: string) => join(editor.projectFolder, "assets", name);
const readMaterial = () => JSON.parse(readFileSync(pathOf("Lacquer.material"), "utf8")) as PlainRecord;
/**
 * Merges into what the file holds now, so other keys survive. That needs a file with valid JSON,
 * because it is parsed first.
 */
const writeMaterial = (changes: PlainRecord) =>
	writeFileSync(pathOf("Lacquer.material"), JSON.stringify({ ...readMaterial(), ...changes }));

/**
 * The uniqueId stays the same for any text, and the first test finds the menu's texture by it
 * after the file was rewritten.
 */
const makeMenu = (text: string) => {
	const label = { className: "Text", name: "label", text };
	const root = { className: "Container", name: "root", width: "100%", height: "100%", children: [label] };
	return JSON.stringify({ name: "Menu", uniqueId: 4711, guiType: "fullscreen", content: { root } });
};

/** How often the console says that a file was read again. */
const reloads = (file: string) =>
	editor.page
		.getByTestId("console")
		.getByText(new RegExp(`reloaded \\d+ elements? of the scene from assets/${file.replaceAll(".", "\\.")}`))
		.count();

const getRoughness = () =>
	viewport.editor.evaluate(({ layout }) => (layout.preview.scene!.getMaterialByName("Lacquer") as PBRMaterial).roughness);
/**
 * Changes the scene in memory and leaves the file alone. Until a save, scene and file therefore
 * disagree, and a reload would show itself by bringing the file's value back.
 */
const setRoughness = (value: number) =>
	viewport.editor.evaluate(({ layout }, value) => {
		(layout.preview.scene!.getMaterialByName("Lacquer") as PBRMaterial).roughness = value;
	}, value);

// Files come before the steps that use them: the model is copied before it is instantiated, the
// menu written before it is dropped. The agent must have reported its tools before it is called.
beforeAll(async () => {
	editor = await openFixture("every-kind", { trust: true, env: { SHELL: "/bin/sh" } });
	installAgent(join(editor.application.folder, "home"), "claude");
	writeFileSync(pathOf("menu.gui"), makeMenu("old"));
	viewport = await Viewport.of(editor);
	browser = new AssetsBrowser(editor);
	await editor.sees("Scene loaded and editor is ready.");
	await browser.browse("assets");
	assistant = await AssistantPanel.allow(editor);
	await assistant.toggle();
	await assistant.says(everyTool);
	copyFileSync(join(models, "box-textured.glb"), pathOf("model.glb"));
	await assistant.call("instantiate_mesh_asset", { path: "assets/model.glb", name: "Model" });
	const { id } = await assistant.call<{ id: string }>("create_material", { type: "pbr", name: "Lacquer" });
	await assistant.call("set_mesh_material", { nodeName: "Sphere", materialId: id });
	await viewport.dropAssets([0, 0, 0], pathOf("menu.gui"));
	// The menu counts as part of the scene once the graph lists it; the tests look it up there
	// without waiting.
	await editor.page.getByTestId("graph").getByText("Menu", { exact: true }).waitFor();
}, 180_000);

test("files that the agent writes are shown at once, without disturbing the user's work", async () => {
	await editor.select("Sphere");
	// An edit that is not saved. It has to outlive the five reloads below and still be the step
	// that undo takes back.
	await editor.type(editor.page.getByTestId("inspector").getByLabel("Position y"), "77");

	const measureModel = () =>
		viewport.editor.evaluate(({ layout }) => {
			const { min, max } = layout.preview.scene!.getMeshByName("Model")!.getHierarchyBoundingVectors();
			return max.x - min.x;
		});
	const width = await measureModel();
	writeMaterial({ roughness: 0.125 });
	copyFileSync(join(models, "packed-house.glb"), pathOf("model.glb"));
	writeFileSync(pathOf("menu.gui"), makeMenu("new"));
	// Starts from the live particle set so that just the name differs. The id is written after the
	// spread and so wins over whatever the serialized data holds.
	const flames = await viewport.editor.evaluate(({ layout }) => {
		const mesh = layout.preview.scene!.getMeshByName("Campfire") as unknown as {
			nodeParticleSystemSet: { id: string; serialize(): PlainRecord };
		};
		return { ...mesh.nodeParticleSystemSet.serialize(), id: mesh.nodeParticleSystemSet.id };
	});
	writeFileSync(pathOf("flames.npss"), JSON.stringify({ ...flames, name: "Higher flames" }));
	await sharp({ create: { width: 32, height: 16, channels: 3, background: "red" } }).toFile(pathOf("wood.png"));

	// Reads everything in one evaluation, so a poll compares a single moment of the scene. The
	// width of 32 tells the new image from the old one.
	const look = () =>
		viewport.editor.evaluate(({ layout: { preview, inspector, graph } }) => {
			const scene = preview.scene!;
			const gui = scene.textures.find(({ uniqueId }) => uniqueId === 4711) as unknown as AdvancedDynamicTexture;
			const flames = scene.getMeshByName("Campfire") as unknown as { nodeParticleSystemSet: { name: string } };
			const wood = scene.textures.find((texture) => /wood\.png/.test((texture as Texture).url ?? ""));
			return {
				roughness: (scene.getMaterialByName("Lacquer") as PBRMaterial).roughness,
				text: (gui.root.children[0] as unknown as { text: string }).text,
				flames: flames.nodeParticleSystemSet.name,
				wood: wood?.getSize().width,
				edited: (inspector.state.editedObject as { name?: string }).name,
				selected: graph.getSelectedNodes().map(({ nodeData }) => (nodeData as { name?: string }).name),
			};
		});
	// The reloads must not move the user's selection or the object in the inspector.
	const others = { edited: "Sphere", selected: ["Sphere"] };
	await expect.poll(look, { timeout: 20_000 }).toEqual({ roughness: 0.125, text: "new", flames: "Higher flames", wood: 32, ...others });
	// The second model is 1.6 times as wide as the first, so the width alone tells which of them
	// is shown.
	await expect.poll(measureModel).toBeCloseTo(width * 1.6);
	// One write must lead to one reload; a count of 2 would mean that a change was handled twice.
	for (const file of ["Lacquer.material", "model.glb", "menu.gui", "flames.npss", "wood.png"]) {
		expect(await reloads(file), file).toBe(1);
	}
	await editor.screenshot("assistant-files");
	await editor.page.getByTestId("graph").click();
	// The history has to survive the reloads: undo must take back the typed height of 77. Index 1
	// of the position is y.
	await editor.keys("Control+Z");
	await expect.poll(async () => Math.round((await viewport.worldPosition("Sphere"))[1])).not.toBe(77);
});

test("many new files are one piece of news, a growing one is read when it is whole, and a broken one waits for a better", async () => {
	// Wraps refresh on the living object to count its calls. The bind keeps the method's own
	// receiver, and the wrapper stays in place for the later tests.
	await viewport.editor.evaluate(({ layout: { assets } }) => {
		const refresh = assets.refresh.bind(assets);
		// An object, not a bare number, since the closure and the later evaluation in
		// countRefreshes must see the same counter.
		const counted = { refreshCount: 0 };
		const count = () => {
			counted.refreshCount++;
			return refresh();
		};
		Object.assign(assets, { counted, refresh: count });
	});
	const countRefreshes = () =>
		viewport.editor.evaluate(({ layout }) => (layout.assets as unknown as { counted: { refreshCount: number } }).counted.refreshCount);
	mkdirSync(pathOf("many"));
	for (let index = 0; index < 50; index++) {
		copyFileSync(pathOf("wood.png"), pathOf(`many/${index}.png`));
	}
	await expect.poll(countRefreshes).toBeGreaterThan(0);
	// After the first refresh, leaves time for stragglers, which would otherwise come after the
	// count was read.
	await setTimeout(700);
	// A busy machine may tell of them in two parts.
	expect(await countRefreshes()).toBeLessThan(4);

	// Without compression, 200 × 100 pixels of 3 bytes make over 60,000 bytes, so each of the 20
	// parts below has about 3,000.
	const whole = await sharp({ create: { width: 200, height: 100, channels: 3, background: "blue" } })
		.png({ compressionLevel: 0 })
		.toBuffer();
	const before = await reloads("wood.png");
	writeFileSync(pathOf("wood.png"), "");
	for (let part = 0; part < 20; part++) {
		// The end of one part and the start of the next come from the same formula and are cut to
		// the same integer, so no byte is lost or doubled.
		appendFileSync(pathOf("wood.png"), whole.subarray((part * whole.length) / 20, ((part + 1) * whole.length) / 20));
		// Twenty pauses of 100 ms keep the file growing for at least two seconds, and this whole
		// time may add just one reload.
		await setTimeout(100);
	}
	await expect.poll(() => reloads("wood.png")).toBe(before + 1);

	const good = readFileSync(pathOf("Lacquer.material"), "utf8");
	// Half of the JSON lacks its closing brace and cannot be parsed.
	writeFileSync(pathOf("Lacquer.material"), good.slice(0, good.length / 2));
	await editor.sees(/failed to reload .+Lacquer\.material/);
	// Builds on the text kept in memory. writeMaterial would fail here, as it parses the broken
	// file first.
	writeFileSync(pathOf("Lacquer.material"), JSON.stringify({ ...JSON.parse(good), roughness: 0.25 }));
	await expect.poll(getRoughness).toBe(0.25);
	// Looks again, because the poll above stopped at the first match and would have missed a late
	// second reload.
	expect(await reloads("wood.png")).toBe(before + 1);
});

test("what changes nothing takes no unsaved edit along, and a change right after a save counts", async () => {
	// A fixed wait, since there is no event to poll for when nothing is supposed to happen.
	const settled = () => setTimeout(900);
	// The scene now has 0.5 while the file still has 0.25 from the test before, so an unwanted
	// reload would show as 0.25.
	await setRoughness(0.5);
	const counts = async () => [await reloads("Lacquer.material"), await reloads("model.glb")];
	const before = await counts();
	const now = new Date();
	for (const name of ["Lacquer.material", "model.glb"]) {
		// Touches the times and leaves the content as it is; the loop after it rewrites the same
		// bytes.
		utimesSync(pathOf(name), now, now);
	}
	await settled();
	for (const name of ["Lacquer.material", "model.glb"]) {
		writeFileSync(pathOf(name), readFileSync(pathOf(name)));
	}
	await settled();
	await browser.rename("model.glb", "sign.glb");
	await browser.cell("sign.glb").waitFor();
	await settled();
	expect([await getRoughness(), await counts(), await reloads("sign.glb")]).toEqual([0.5, before, 0]);

	await editor.save();
	// The save has just written 0.5. If the editor took its own write for news, this 0.6 would
	// fall back to 0.5.
	await setRoughness(0.6);
	await settled();
	expect([await getRoughness(), await counts()]).toEqual([0.6, before]);
	await editor.save();
	await setTimeout(500);
	expect(readMaterial()["roughness"]).toBe(0.6);
	// The opposite case: a foreign write soon after the editor's own save must not be mistaken for
	// that save.
	writeMaterial({ roughness: 0.75 });
	await expect.poll(getRoughness).toBe(0.75);
	// Saving again must write the 0.75 that was read in, not the 0.6 from before.
	await editor.save();
	expect(readMaterial()["roughness"]).toBe(0.75);
});

test("an image that the agent moves in its terminal stays on what shows it", async () => {
	// Moves the file past the editor, unlike the rename through the assets browser above.
	renameSync(pathOf("wood.png"), pathOf("many/oak.png"));
	const findImages = () =>
		viewport.editor.evaluate(({ layout }) =>
			layout.preview.scene!.textures.map(({ name }) => name).filter((name) => /(wood|oak)\.png$/.test(name)),
		);
	// Several textures may show the image, hence the set. One name left means that none still
	// points to the old path.
	await expect.poll(async () => [...new Set(await findImages())]).toEqual(["assets/many/oak.png"]);
});

test("a game meanwhile: the agent plays it, and terminal, notices, files and work state go on", async () => {
	await expect.poll(() => viewport.editor.evaluate(({ layout }) => layout.preview.state.playDisabledReason), { timeout: 120_000 }).toBe("");
	await assistant.panel.locator(".xterm").click();
	// The call waits for the user's consent, which is what the notice is about; the answer on the
	// next line lets it go on.
	await editor.tells("AI Assistant needs your input", () => assistant.ask('play_scene {"durationMs":500}'));
	await assistant.ask("always");
	const findPlay = () => assistant.facts().findLast(({ tool }) => tool === "play_scene");
	await expect.poll(findPlay, { timeout: 60_000 }).toBeTruthy();
	expect(JSON.parse(findPlay()!.answer!)).toMatchObject({ playing: true, compiled: true });
	expect(await assistant.call("simulate_input", { keys: ["w"], durationMs: 200 })).toMatchObject({ playing: true });
	await editor.tells("AI Assistant is done", async () => {
		await editor.passes('[aria-label="The AI assistant is working"]', () => assistant.ask("wait 1"), 2);
		await expect.poll(() => editor.page.getByLabel("The AI assistant is working").count()).toBe(0);
	});
	const before = await reloads("Lacquer.material");
	// Written during the game. The value must also hold after the stop, where a return to the
	// earlier state would show 0.75.
	writeMaterial({ roughness: 0.9 });
	await expect.poll(() => reloads("Lacquer.material")).toBe(before + 1);
	await editor.screenshot("assistant-game");
	await assistant.call("get_console_logs", { limit: 3 });
	expect(await assistant.call("stop_scene")).toEqual({ playing: false, wasPlaying: true });
	expect(await getRoughness()).toBe(0.9);
	await assistant.ask("wait 0");
	await assistant.says("wait is done");
});

test("a scene's own window has an agent of its own, which works in the same project", async () => {
	await editor.click("Assets Browser");
	await browser.browse("assets");
	await editor.choose(browser.cell("main.scene"), "Edit...");
	const window = await editor.application.window("secondary");
	window.projectFile = editor.projectFile;
	await window.sees("Sphere");
	const own = new AssistantPanel(window);
	await own.toggle();
	await own.says(everyTool);
	// The last two starts on record; the second is the newest and belongs to this window.
	const [first, second] = own
		.facts()
		.filter(({ started }) => started)
		.slice(-2);
	expect(second!.cwd).toBe(editor.projectFolder);
	// Different addresses keep the agents apart: the box made below appears in this window and not
	// in the main one.
	expect(second!.server!.env["KORVALE_EDITOR_MCP_URL"]).not.toBe(first!.server!.env["KORVALE_EDITOR_MCP_URL"]);
	await own.ask('create_primitive_mesh {"type":"box","name":"only there"}');
	await window.page.getByRole("treeitem", { name: "only there" }).waitFor();
	expect(await editor.page.getByRole("treeitem", { name: "only there" }).count()).toBe(0);

	// Both keep their scripts in the same place. One that has finished its work leaves them to the other.
	const data = join(editor.projectFolder, "agentdata");
	const works = (which: TestWindow) => which.page.getByLabel("The AI assistant is working").count();
	await expect.poll(() => works(window)).toBe(0);
	await assistant.panel.locator(".xterm").click();
	// This wait must outlast the other agent's "wait 0", so that one finishes while the other is
	// still at work.
	await assistant.ask("wait 3");
	await expect.poll(() => works(editor)).toBe(2);
	mkdirSync(data);
	writeFileSync(join(data, ".made-for-agents"), "");
	await own.ask("wait 0");
	await own.says("wait is done");
	await expect.poll(() => works(window)).toBe(0);
	// The folder must still exist while the main window's agent works, and goes once that work is
	// over.
	expect([await works(editor), existsSync(data)]).toEqual([2, true]);
	await expect.poll(() => existsSync(data)).toBe(false);
});
