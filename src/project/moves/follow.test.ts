/*
 * Checks on live scenes which files count as used, and that following a move corrects textures
 * whose image was not read yet. Both tests build their scene with `NullEngine`.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { FileReading, MeshBuilder, NullEngine, Scene, StandardMaterial, Texture } from "korvale";
import { expect, onTestFinished, test, vi } from "vitest";
import { followMovesInScene, isNamedInScene } from "./follow.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("a scene uses what its objects wear and run, and nothing of removed ones", () => {
	const scene = new Scene(new NullEngine());
	const box = MeshBuilder.CreateBox("box", {}, scene);
	const wood = new StandardMaterial("wood", scene);
	wood.diffuseTexture = new Texture("assets/pack/wood.png", scene);
	box.material = wood;
	scene.metadata = { scripts: [{ key: "turn.ts" }] };
	const uses = () => ["assets/pack", "assets/pa", "src/turn.ts"].map((name) => isNamedInScene(scene, [name]));
	expect(uses()).toEqual([true, false, true]);
	// The material and its texture stay in the scene's lists for an undo. `isNamedInScene` leaves
	// these lists out and reaches materials only through what wears them, so the answer for the
	// folder changes.
	scene.removeMesh(box);
	expect(uses()).toEqual([false, false, true]);
});

test.each(["before it is read", "after it was not found"])(
	"an image that moves %s is loaded from its new path, once for all textures",
	async (when) => {
		const wood = new Uint8Array(await readFile(join(process.cwd(), "tests/fixtures/every-kind/assets/wood.png")));
		const reads: string[] = [];
		// This reader is shared by the whole module, so it must be reset after the test.
		FileReading.read = async (url) => {
			reads.push(url);
			if (url !== "/game/assets/floor/wood.png") {
				throw new Error("there is no such file");
			}
			return wood.buffer;
		};
		onTestFinished(() => {
			FileReading.read = null;
		});
		const scene = new Scene(new NullEngine());
		const textures = [0, 1].map(() => new Texture("/game/assets/wood.png", scene));
		if (when === "after it was not found") {
			await vi.waitFor(() => expect(textures.every(({ loadingError }) => loadingError)).toBe(true));
		}
		followMovesInScene(scene, new Map([["/game/assets/wood.png", "/game/assets/floor/wood.png"]]));
		await vi.waitFor(() => expect(textures.map((texture) => texture.isReady())).toEqual([true, true]));
		// Two textures with one image cause one read of each path. A second read of the new path
		// would mean that each texture was loaded separately.
		expect(reads).toEqual(["/game/assets/wood.png", "/game/assets/floor/wood.png"]);
	},
);
