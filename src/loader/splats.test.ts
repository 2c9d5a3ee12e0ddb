/*
 * Takes captures from import to export, into a game, and through saving and reopening, with real
 * files in a temporary folder. `describe` decodes the splats of a loaded part into coarse numbers,
 * so that formats of different precision can share one expectation; the later tests compare raw
 * bytes or records instead. The folder, the project's path and the file reader are set once and
 * shared, so each test writes its own input before it reads, and what a test replaces stays
 * replaced for the next.
 */
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Animation, FileReading, GaussianSplattingPartProxyMesh, type Matrix, TransformNode, Vector3 } from "korvale";
import "korvale-loaders";
import { expect, test, vi } from "vitest";
import { shell } from "../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { harmonics, splatsAsPly, splatsAsSplat, splatsAsSpz, spots } from "../../tests/support/splats.ts";
import { pasteCopies } from "../editor/edits/paste.ts";
import { cloneNode } from "../kinds/clone.ts";
import { exportNodeToPath } from "../project/export/korvale-files.ts";
import { createWholeRecord } from "../project/export/node-record.ts";
import { writeSplats } from "../project/export/splats.ts";
import { loadScene } from "../project/load/scene.ts";
import { saveScene } from "../project/save/scene.ts";
import { isGaussianSplattingPartProxyMesh } from "../tools/guards/nodes.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { undo } from "../tools/undoredo.ts";
import { loadImportedSceneFile } from "./import.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("../project/progress.tsx", () => import("../../tests/support/progress.ts"));

const folder = mkdtempSync(join(tmpdir(), "captures-"));
projectConfiguration.path = join(folder, "project.kvleditor");
// Lets the engine read from the disk by path.
FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;

/** Positions and long axes of the splats in the world. */
function describe(part: GaussianSplattingPartProxyMesh) {
	const bytes = part.baseGaussianSplattingMesh!.splatsData!;
	const data = new DataView(bytes.buffer, bytes.byteOffset);
	return spots.map((_, index) => {
		// A splat takes 32 bytes: position and scale as floats, then four bytes of color and four
		// of rotation. Only the first of the three scales is read here.
		const at = index * 32;
		const [x, y, z, size] = [0, 4, 8, 12].map((offset) => data.getFloat32(at + offset, true)) as [number, number, number, number];
		// The rotation is a quaternion in bytes, with 128 as zero: 255 gives about 0.99, and 0
		// gives -1.
		const [w, i, j, k] = [28, 29, 30, 31].map((offset) => (bytes[at + offset]! - 128) / 128) as [number, number, number, number];
		// This is the first column of the quaternion's rotation matrix, which is where the x axis
		// ends up. Without a rotation it is (1, 0, 0).
		const axis = new Vector3(1 - 2 * (j * j + k * k), 2 * (i * j + w * k), 2 * (i * k - w * j));
		const world: Matrix = part.getWorldMatrix();
		const position = Vector3.TransformPoint(new Vector3(x, y, z), world);
		// Rounds to steps of 51, so 250 counts as 255 and 3 as 0.
		const color = [...bytes.subarray(at + 24, at + 28)].map((value) => Math.round(value / 51) * 51);
		// Rounds to even numbers. The last part turns -0 into 0, because `toEqual` tells them
		// apart.
		const round = (value: number) => Math.round(value / 2) * 2 || 0;
		return {
			position: position.asArray().map(round),
			axis: Vector3.TransformDirection(axis, world)
				.asArray()
				.map((value) => Math.round(value / 10)),
			color,
			size: round(size * 100),
		};
	});
}

test.each([
	["room.ply", splatsAsPly()],
	["room.splat", splatsAsSplat()],
	["room.spz", splatsAsSpz()],
])("%s stands upright, a hundred times as large", async (name, content) => {
	writeFileSync(join(folder, name), content);
	const { editor, scene } = createSceneEditor();
	const loaded = (await loadImportedSceneFile(scene, join(folder, name), editor))!;
	expect(loaded.meshes).toEqual(scene.meshes);
	const [part] = loaded.meshes as GaussianSplattingPartProxyMesh[];
	const [red, green, blue] = describe(part!);
	expect([red!.position, green!.position, blue!.position]).toEqual([
		[0, 0, 0],
		[50, 0, 26],
		[0, 76, 0],
	]);
	expect([red!.color, green!.color, blue!.color]).toEqual([
		[255, 0, 0, 255],
		[0, 255, 0, 255],
		[0, 0, 255, 255],
	]);
	// Sizes are hundredths of the file's unit and leave out the world's scale: 0.1 gives 10.
	expect([red!.size, blue!.size]).toEqual([10, 20]);
	// A unit axis at 45 degrees between x and y becomes 70.7 in each at a hundredfold scale, and a
	// tenth of that rounds to 7.
	expect(blue!.axis.slice(0, 2)).toEqual([7, 7]);
	// In a world that is rotated about x, y and z are negated.
	const sign = name.endsWith(".spz") ? -1 : 1;
	// Harmonics are bytes around 128: 0.5 is expected as 192, or as 64 where its sign is turned.
	// The third entry keeps its sign, as it belongs to x.
	const expected = harmonics.flatMap((colors, axis) => colors.map((value) => 128 + value * 128 * (axis === 2 ? 1 : sign)));
	expect(part!._shownHarmonics && [...part!._shownHarmonics.subarray(0, 9)]).toEqual(name.endsWith(".splat") ? null : expected);
	// The top must lie between 70 and 100, which leaves room for the extent of the splat at 76.
	expect(Math.abs(part!.getBoundingInfo().boundingBox.maximumWorld.y - 85)).toBeLessThan(15);
});

test.each([
	["points.ply", "ply\nformat binary_little_endian 1.0\nelement vertex 1\nproperty float x\nend_header\n0000", "points or triangles"],
	[
		"small.ply",
		"ply\nformat binary_little_endian 1.0\nelement vertex 1\nproperty uint packed_position\nend_header\n0000",
		"it is compressed",
	],
	["cut.ply", splatsAsPly().subarray(0, -40), "cut off"],
	["cut.splat", splatsAsSplat().subarray(0, 40), "incomplete"],
	["cut.spz", splatsAsSpz().subarray(0, 40), "damaged"],
])("%s is refused, and says why", async (name, content, reason) => {
	writeFileSync(join(folder, name), content);
	const { editor, scene, lines } = createSceneEditor();
	expect(await loadImportedSceneFile(scene, join(folder, name), editor)).toBeNull();
	// Exactly one line is expected, so a refusal must not be reported twice.
	expect(lines).toEqual([expect.stringContaining(reason)]);
	expect(scene.meshes).toEqual([]);
});

test("a capture goes out with a node, and into games, and comes back with its splats", async () => {
	const { editor, scene } = createSceneEditor();
	writeFileSync(join(folder, "room.ply"), splatsAsPly());
	const [part] = (await loadImportedSceneFile(scene, join(folder, "room.ply"), editor))!.meshes as GaussianSplattingPartProxyMesh[];
	const group = new TransformNode("group", scene);
	part!.parent = group;
	part!.position.x = 7;
	const twin = cloneNode(editor, part!)!;
	// A clone shares the mesh that holds the splats instead of copying their data.
	expect(twin.baseGaussianSplattingMesh).toBe(part!.baseGaussianSplattingMesh);
	part!.metadata = { tags: ["old"] };
	part!.animations = [new Animation("rise", "position.y", 30, Animation.ANIMATIONTYPE_FLOAT)];
	const values = { isPickable: false, checkCollisions: true, billboardMode: 2, infiniteDistance: true };
	Object.assign(part!, values);
	pasteCopies(editor, [part!], null, false);
	// The third child, after the part itself and its twin.
	const copy = group.getChildren()[2] as GaussianSplattingPartProxyMesh;
	expect(copy).toMatchObject({ name: "room.ply (Proxy Mesh)", position: { x: 7 }, metadata: part!.metadata });
	expect(copy).toMatchObject({ ...values, animations: [{ name: "rise" }] });
	// Equal but not the same array, so a change to the copy's tags can't reach the original.
	expect(copy.metadata!["tags"]).not.toBe(part!.metadata["tags"]);
	// Three nodes with two identifiers each make six different values.
	expect(new Set([part!, twin, copy].flatMap(({ id, uniqueId }) => [id, uniqueId])).size).toBe(6);
	// Takes the pasted copy away again, which is why two parts, not three, come back from the
	// export below.
	undo();
	await exportNodeToPath(editor, group, join(folder, "group.korvale"));
	const other = createSceneEditor();
	const back = (await loadImportedSceneFile(other.scene, join(folder, "group.korvale"), other.editor))!;
	const parts = back.meshes as GaussianSplattingPartProxyMesh[];
	expect(parts.map(({ name, position, parent }) => [name, position.x, parent?.name])).toEqual([
		["room.ply", 7, "group"],
		["room.ply (Clone)", 7, "group"],
	]);
	const isSame = (one: GaussianSplattingPartProxyMesh) =>
		Buffer.compare(one._shownSplats!, part!._shownSplats!) === 0 && Buffer.compare(one._shownHarmonics!, part!._shownHarmonics!) === 0;
	expect(parts.map(isSame)).toEqual([true, true]);

	const record = await createWholeRecord(scene);
	const level = join(folder, "level");
	mkdirSync(level);
	const failures: string[] = [];
	const write = () => writeSplats(scene, record, level, new Map(), (name, error) => failures.push(`${name}: ${error}`));
	// Makes writing fail, to see that the failure is told with the capture's name and that the
	// record gets no path to a file that was never written. Two parts share the capture, yet one
	// failure is expected.
	shell.beforeChange = () => {
		throw new Error("the disk is full");
	};
	expect((await write()).size).toBe(0);
	expect(failures).toEqual(["room.ply: Error: the disk is full"]);
	expect(record.meshes[0]).not.toHaveProperty("splatDataPath");
	// Has to be reset before the second attempt, which must succeed.
	shell.beforeChange = () => {};
	const names = await write();
	expect(names.size).toBe(2);
	const game = createSceneEditor().scene;
	// Without the inline splats, the parts can only get them from the written files.
	const { splatsData: _inline, ...own } = record.meshes[0];
	const read = vi.fn(FileReading.read!);
	FileReading.read = read;
	const played = [0, 1].map(() => GaussianSplattingPartProxyMesh.Parse(own, game, `${folder}/`));
	// The files are still being read, and the scene must not count as ready until that is done.
	expect(game.isReady()).toBe(false);
	await game.whenReadyAsync();
	expect(played.map(isSame)).toEqual([true, true]);
	expect(played.every((part) => part.getTotalVertices() > 0)).toBe(true);
	// Both parts use the same files, so each file is read once: two reads for two parts, not four.
	expect(read).toHaveBeenCalledTimes(names.size);
});

test("a capture comes back with its scene, also as the copy of its file; without its splats it is named and stays", async () => {
	const scenePath = join(folder, "room.scene");
	writeFileSync(join(folder, "room.ply"), splatsAsPly());
	const { editor, scene } = createSceneEditor();
	const [part] = (await loadImportedSceneFile(scene, join(folder, "room.ply"), editor))!.meshes as [GaussianSplattingPartProxyMesh];
	part.animations = [new Animation("rise", "position.y", 30, Animation.ANIMATIONTYPE_FLOAT)];
	mkdirSync(scenePath);
	expect(await saveScene(editor, folder, scenePath)).toBe(true);
	const recordPath = join(scenePath, "meshes", `${part.id}.json`);
	const dataPath = join(scenePath, "splats", `${part.id}.korvalebinarysplatdata`);
	// The copied record has the same id as the original, as when a file is duplicated by hand.
	copyFileSync(recordPath, join(scenePath, "meshes/copy.json"));
	// Each call opens the scene in a new editor, so that nothing but the saved files can supply
	// its contents.
	const open = async () => {
		const window = createSceneEditor();
		await loadScene(window.editor, folder, scenePath);
		return window;
	};

	const found = (await open()).scene.meshes.filter(isGaussianSplattingPartProxyMesh);
	expect(found.map(({ name }) => name)).toEqual(["room.ply", "room.ply"]);
	expect(found.map(({ animations }) => animations.map(({ name }) => name))).toEqual([["rise"], ["rise"]]);
	// One of the two must get a new id while the other keeps the saved one.
	expect(new Set(found.map(({ id }) => id)).size).toBe(2);
	expect(found.some(({ id }) => id === part.id)).toBe(true);

	rmSync(join(scenePath, "meshes/copy.json"));
	rmSync(dataPath);
	const incomplete = await open();
	expect(incomplete.lines.join("\n")).toContain(`${part.id}.json": there is no "${dataPath}"`);
	// Saving the scene without the capture must not delete the record of what couldn't be loaded.
	expect(await saveScene(incomplete.editor, folder, scenePath)).toBe(true);
	expect(existsSync(recordPath)).toBe(true);
});
