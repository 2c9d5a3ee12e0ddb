/*
 * Tests how often an unreadable height map is reported, and how exactly heights are read from a
 * deep one. Both tests set the project's path, which is shared state, and reset it when they
 * finish.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { MeshBuilder } from "korvale";
import sharp from "sharp";
import { expect, onTestFinished, test, vi } from "vitest";
import { createSceneEditor } from "../../../../../../tests/support/scene-editor.ts";
import { projectConfiguration } from "../../../../../tools/project-configuration.ts";
import { applyHeightMap, rebuildGround } from "./ground.ts";

vi.mock("desktop-shell/page", () => import("../../../../../../tests/support/file-shell.ts"));
vi.mock("sonner", () => ({ toast: { error() {} } }));

test("a missing height map is told once, not at each step of a drag", async () => {
	projectConfiguration.path = "/nowhere/project.kvleditor";
	onTestFinished(() => {
		projectConfiguration.path = null;
	});
	const { editor, scene, lines } = createSceneEditor();
	const ground = MeshBuilder.CreateGround("ground", {}, scene);
	ground.metadata = { heightMapTexturePath: "assets/hills.png", width: 100, height: 100, subdivisions: 32 };
	rebuildGround(editor, ground);
	await vi.waitFor(() => expect(lines).toHaveLength(1));
	// The failed name is remembered, so this tells nothing; the second line comes from the other
	// image below, whose failure applyHeightMap reports itself.
	rebuildGround(editor, ground);
	await applyHeightMap(editor, ground, "/nowhere/assets/plains.png");
	expect(lines).toHaveLength(2);
});

test("plains of a height map with 16 bits lie where it says, not on the next of 256 terraces", async () => {
	const folder = mkdtempSync(join(tmpdir(), "ground-"));
	projectConfiguration.path = join(folder, "project.kvleditor");
	onTestFinished(() => {
		projectConfiguration.path = null;
	});
	const path = join(folder, "plain.png");
	// The array keeps 1156 of 1156.5, and 1156 / 257 is about 4.498. With 8 bits the value would
	// be 4 or 5 and miss 4.5 by half.
	const heights = new Uint16Array(4).fill(4.5 * 257);
	await sharp(heights, { raw: { width: 2, height: 2, channels: 1 } })
		.toColourspace("grey16")
		.png()
		.toFile(path);
	const { editor, scene } = createSceneEditor();
	const ground = MeshBuilder.CreateGround("ground", {}, scene);
	// Only red counts and heights go from 0 to 255, so a pixel's value is its height.
	ground.metadata = { width: 100, height: 100, subdivisions: 2, maxHeight: 255, colorFilter: [1, 0, 0] };
	await applyHeightMap(editor, ground, path);
	expect(ground.getVerticesData("position")![1]).toBeCloseTo(4.5, 1);
});
