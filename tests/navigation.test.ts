import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Mesh } from "korvale";
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;
let browser: AssetsBrowser;

interface Placed {
	size: [number, number, number];
	place: [number, number, number];
}

/** Away from all else. The car is too high to climb. */
const yard: Record<string, Placed> = {
	court: { size: [3000, 10, 3000], place: [9000, -5, 0] },
	car: { size: [400, 150, 200], place: [8300, 75, -700] },
	crate: { size: [300, 100, 1800], place: [9000, 50, 0] },
};

/** As the menu adds boxes, and the user then names, sizes and places them. Answers their ids by name. */
async function build(placed: Record<string, Placed>): Promise<Record<string, string>> {
	for (const name of Object.keys(placed)) {
		await editor.click("Add", "Box Mesh");
		await editor.page.getByRole("treeitem", { name: "New Box", exact: true }).waitFor();
		await viewport.editor.evaluate(
			({ layout }, [name, { size, place }]) => {
				const mesh = layout.preview.scene!.meshes.find((mesh) => mesh.name === "New Box") as Mesh;
				mesh.name = name;
				mesh.scaling.set(size[0] / 100, size[1] / 100, size[2] / 100);
				mesh.position.set(...place);
				void layout.graph.refresh();
			},
			[name, placed[name]!] as const,
		);
	}
	return viewport.editor.evaluate(({ layout }) => Object.fromEntries(layout.preview.scene!.meshes.map(({ name, id }) => [name, id])));
}

const list = (name: string) => editor.page.getByRole("listbox", { name });
const folder = "assets/New NavMesh.navmesh";

/** What the navigation mesh shows over the scene. */
const overlays = () =>
	viewport.editor.evaluate(({ layout }) =>
		layout.preview
			.scene!.meshes.filter(({ name }) => /^(navmesh|obstacleClone)$/.test(name))
			.map((mesh) => `${mesh.name} ${mesh.getTotalVertices()}`),
	);

beforeAll(async () => {
	editor = await openFixture("every-kind", { trust: true });
	viewport = await Viewport.of(editor);
	browser = new AssetsBrowser(editor);
	await editor.sees("Scene loaded and editor is ready.");
	const ids = await build(yard);
	await browser.browse("assets");
	await browser.choose("Add", "Navmesh");
	await browser.cell("New NavMesh.navmesh").dblclick();
	await editor.drop(list("Static meshes"), "graph/node", ids.court!, ids.car!, "no such node", ids.car!);
	await editor.drop(list("Obstacle meshes"), "graph/node", ids.crate!);
	await editor.type("Walkable Climb", "20");
	await editor.click("Rebuild NavMesh");
	await editor.page.getByRole("button", { name: "Rebuild NavMesh", disabled: false }).waitFor();
	await editor.click(editor.page.getByRole("menuitem", { name: "File" }).last(), "Save");
	await editor.sees("NavMesh saved successfully.");
}, 120_000);

test("a saved navigation mesh is shown again without a rebuild, and is no part of the scene", async () => {
	expect(editor.readJson<{ staticMeshes: unknown[] }>(`${folder}/config.json`).staticMeshes).toHaveLength(2);
	expect(existsSync(join(editor.projectFolder, folder, "tilecache.bin"))).toBe(true);
	const shown = await overlays();
	const tab = editor.page.locator(".flexlayout__tab_button").filter({ hasText: "NavMesh Editor" });
	await editor.click(tab.getByTitle("Close"));
	await expect.poll(overlays).toEqual([]);
	await browser.cell("New NavMesh.navmesh").dblclick();
	await expect.poll(overlays).toEqual(shown);

	const rows = editor.page.getByTestId("graph").getByRole("treeitem");
	expect(await rows.filter({ hasText: /navmesh|obstacleClone/ }).count()).toBe(0);
	// A click goes through it.
	await viewport.editor.evaluate(({ layout: { preview } }) => {
		preview.camera!.position.set(10000, 1500, -1500);
		preview.camera!.setTarget(preview.camera!.position.clone().set(10000, 0, 0));
	});
	await viewport.drawn(2);
	await editor.click(await viewport.place([10000, 0, 0]));
	await editor.page.getByTestId("graph").getByRole("treeitem", { name: "court", selected: true }).waitFor();
	await editor.save();
	const files = readdirSync(join(editor.projectFolder, "assets/main.scene"), { recursive: true, encoding: "utf8" });
	const texts = files
		.filter((name) => name.endsWith(".json"))
		.map((name) => readFileSync(join(editor.projectFolder, "assets/main.scene", name), "utf8"));
	expect(texts.filter((text) => text.includes('"crate"'))).toHaveLength(1);
	expect(texts.filter((text) => /navmesh-debug|obstacleClone/.test(text))).toEqual([]);
});

test("a script finds its way round the crate, and straight on once that is gone", async () => {
	mkdirSync(join(editor.projectFolder, "src"), { recursive: true });
	writeFileSync(
		join(editor.projectFolder, "src/guard.ts"),
		`import { visibleAsAsset, type PlacedNavigation } from "korvale-editor-tools";
		export default class Guard {
			@visibleAsAsset("navmesh", "Walk") walk: PlacedNavigation = null!;
			constructor(private readonly crate: { id: string }) {}
			findWay() {
				const { path } = this.walk.navMeshQuery!.computePath({ x: 8400, y: 0, z: 0 }, { x: 9600, y: 0, z: 0 });
				return Math.round(Math.max(...path.map(({ z }) => Math.abs(z))));
			}
			onStart() {
				console.log("round by", this.findWay());
				this.walk.removeObstacle(this.walk.getObstacle(this.crate)!);
				console.log("straight by", this.findWay());
			}
		}`,
	);
	await viewport.editor.evaluate(({ layout }, value) => {
		const crate = layout.preview.scene!.getMeshByName("crate")!;
		crate.metadata!.scripts = [
			{ _id: "guard", key: "guard.ts", enabled: true, debugOnly: false, values: { walk: { type: "asset", value } } },
		];
	}, folder);
	await editor.save();
	const play = editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
	await expect.poll(() => play.isEnabled(), { timeout: 60_000 }).toBe(true);
	await play.click();
	await editor.sees(/round by 9\d\d/);
	await editor.sees("straight by 0");
	expect(readFileSync(join(editor.projectFolder, "public/scene", folder, "tilecache.bin")).length).toBeGreaterThan(1000);
});
