/*
 * Saves and reopens whole scene folders to check which version of an effect wins: the copy in the
 * scene or the .npss file among the assets. createEffect saves a scene and derives an edited
 * effect from its copy, write puts effects among the assets, and openCampfire opens the scene and
 * waits for the campfire's systems. A rate of 40 shows that the file was used, a rate of 0 that
 * the copy was.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { NodeParticleSystemSet, ParticleSystem, PlainRecord } from "korvale";
import { expect, test, vi } from "vitest";
import {
	compare,
	createScene,
	openScene,
	project,
	readFolder,
	startWithOpenProject,
	trouble,
} from "../../../tests/support/scene-folder.ts";
import { recordMoves } from "../../project/moves/asset-moves.ts";
import { isNodeParticleSystemSetMesh } from "../../tools/guards/particles.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithOpenProject();

/** The effect of the scene's campfire, with another number of particles a second. */
async function createEffect() {
	const { scene, saved } = await createScene();
	const effect: PlainRecord = scene.meshes.find(isNodeParticleSystemSetMesh)!.serialize()["nodeParticleSystemSet"];
	const edited = structuredClone(effect);
	// The id stays the same, since that is what matches a file to the copy in a scene.
	edited["blocks"].find(({ name }: PlainRecord) => name === "Rate").value = 40;
	return { saved, effect, edited };
}

const write = (name: string, effect: unknown) => writeFile(join(project(), "assets", name), JSON.stringify(effect));

async function openCampfire() {
	const window = await openScene();
	const campfire = window.scene.meshes.find(isNodeParticleSystemSetMesh)!;
	// Opening a scene doesn't wait for the build, so the set can still be null here.
	await vi.waitFor(() => expect(campfire.particleSystemSet).not.toBeNull());
	const [system] = campfire.particleSystemSet!.systems as [ParticleSystem];
	return { ...window, graph: campfire.nodeParticleSystemSet as NodeParticleSystemSet, rate: system.emitRate };
}

test("a scene that was closed while somebody edited an effect shows it as it is now, and its next save keeps that", async () => {
	const { saved, edited, effect } = await createEffect();
	// With equal blocks in both places the record is used as it stands, so the first save must
	// leave the folder unchanged.
	await write("fire.npss", effect);
	const { save } = await openCampfire();
	expect(await save()).toBe(true);
	expect(compare(saved, await readFolder())).toEqual([]);

	await write("fire.npss", edited);
	const { rate, lines, ...second } = await openCampfire();
	expect([rate, trouble(lines)]).toEqual([40, []]);
	expect(await second.save()).toBe(true);
	expect(compare(saved, await readFolder())).toEqual(["nodeParticleSystemSets/campfire.json"]);
});

// Each row names the case, the files to write and a part of the one expected warning. An empty
// text stands for no warning, as an effect without a file is nothing unusual.
test.each<[string, Record<string, (edited: PlainRecord) => unknown>, string]>([
	["no file", { "another.npss": (edited) => ({ ...edited, id: "another" }) }, ""],
	["two files", { "fire.npss": (edited) => edited, "copy.npss": (edited) => edited }, "hold the same effect"],
	["one that is damaged", { "fire.npss": (edited) => ({ ...edited, blocks: [{ customType: "KORVALE.Dream" }] }) }, "Dream"],
	[
		"one with more particles than there is room for",
		{
			"fire.npss"(edited) {
				// This graph can still be parsed, but its system asks for room for 1e15 particles.
				// Only building it on trial reveals that.
				edited["blocks"].push({ customType: "KORVALE.InputBlock", id: 1, type: 1, value: 1e15 });
				edited["blocks"]
					.find(({ name }: PlainRecord) => name === "Particle System")
					.inputs.push({ name: "capacity", blockId: 1, output: "output" });
				return edited;
			},
		},
		"can be shown",
	],
])("an effect with %s is shown as the scene knows it", async (_, files, warning) => {
	const { edited } = await createEffect();
	for (const [name, make] of Object.entries(files)) {
		// Each file gets its own clone, because the row with too many particles changes the effect
		// in place.
		await write(name, make(structuredClone(edited)));
	}
	const { rate, lines } = await openCampfire();
	expect(rate).toBe(0);
	expect(trouble(lines).join("\n")).toContain(warning);
	// Every text contains the empty one, so for the case without a warning only this count proves
	// that nothing was reported.
	expect(trouble(lines)).toHaveLength(warning ? 1 : 0);
});

test("the pictures of an effect that were moved since the last save are named by their new paths", async () => {
	const { edited } = await createEffect();
	const dot: PlainRecord = edited["blocks"].find(({ name }: PlainRecord) => name === "Soft Dot");
	// Without embedded data the picture is known by its path alone.
	Object.assign(dot, { url: "assets/spark.png", textureDataUrl: null });
	await write("fire.npss", edited);
	await recordMoves(project(), new Map([["assets/spark.png", "assets/fire/spark.png"]]), async () => []);
	// The effect was written with the old path before the move was recorded, so the new one has to
	// be filled in on the way from the file to the graph.
	const { graph } = await openCampfire();
	expect(graph.attachedBlocks.find(({ isTexture }) => isTexture)!.url).toBe("assets/fire/spark.png");
});
