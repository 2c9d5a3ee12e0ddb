import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { FileReading, type PlainRecord, type TransformNode } from "korvale";
import sharp from "sharp";
import { afterEach, expect, test, vi } from "vitest";
import { createScene, openScene, project, scenePath, startWithSceneFolder, trouble } from "../../tests/support/scene-folder.ts";
import { onAssetFailedObservable } from "../tools/failed-assets.ts";
import type { SpriteManagerNode } from "../tools/sprite/sprite-manager-node.ts";
import type { SpriteMapNode } from "../tools/sprite/sprite-map-node.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

startWithSceneFolder();
afterEach(() => {
	FileReading.read = null;
});

const readRecord = async (name: string): Promise<PlainRecord> => JSON.parse(await readFile(join(scenePath(), name), "utf8"));

/** What a scene folder says of these objects beyond what they have in the fixture. */
const changed: Record<string, PlainRecord> = {
	"soundNodes/wind.json": { soundRelativePath: "assets/wind.wav", volume: 0.5 },
	"sprite-managers/birds.json": { atlasJsonRelativePath: "assets/tiles.json" },
	"sprite-maps/meadow.json": {
		atlasJsonRelativePath: "assets/tiles.json",
		options: { layerCount: 2, stageSize: [4, 3], outputSize: [40, 30], colorMultiply: [1, 0.5, 1] },
	},
};

test("what lacks its files is named, survives every save, and shows again once they are there", async () => {
	await createScene();
	for (const [name, values] of Object.entries(changed)) {
		await writeFile(join(scenePath(), name), JSON.stringify({ ...(await readRecord(name)), ...values }, null, 4));
	}
	const failures: string[] = [];
	onAssetFailedObservable.add((message) => failures.push(message));
	FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;

	const { scene, save, lines } = await openScene();
	expect(trouble(lines)).toEqual([]);
	for (const name of ["Wind", "Birds", "Meadow"]) {
		await expect.poll(() => failures.join("\n")).toContain(`"${name}"`);
	}
	expect(failures.join("\n")).toContain("assets/tiles.json");
	const before = await Promise.all(Object.keys(changed).map(readRecord));
	for (const id of ["wind", "birds", "meadow"]) {
		(scene.getNodeById(id) as TransformNode).position.x = 7;
	}
	expect([await save(), await save()]).toEqual([true, true]);
	const after = await Promise.all(Object.keys(changed).map(readRecord));
	expect(after).toEqual(before.map((record) => ({ ...record, position: [7, 0, 0] })));

	const frame = { x: 0, y: 0, w: 1, h: 1 };
	await writeFile(
		join(project(), "assets/tiles.json"),
		JSON.stringify({ frames: [1, 2].map((name) => ({ filename: `${name}`, frame })), meta: { image: "tiles.png" } }),
	);
	await sharp({ create: { width: 2, height: 1, channels: 3, background: "red" } }).toFile(join(project(), "assets/tiles.png"));
	const reopened = await openScene();
	const meadow = reopened.scene.getNodeById("meadow") as SpriteMapNode;
	const birds = reopened.scene.getNodeById("birds") as SpriteManagerNode;
	await expect.poll(() => [meadow.spriteMap?.options.stageSize.x, birds.spriteManager?.frameNames]).toEqual([4, ["1", "2"]]);
	expect(await reopened.save()).toBe(true);
	expect(await Promise.all(Object.keys(changed).map(readRecord))).toEqual(after);
});
