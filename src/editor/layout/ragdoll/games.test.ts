/*
 * Plays a game in which two copies of one character, the second turned and at half the size, each
 * carry a script that builds a ragdoll from the same ".ragdoll" file. The test writes the model
 * and the file into a project folder, attaches the script, and lets `playBoth` run the game.
 * `Falls` creates its ragdoll in `onStart`, so some frames have to pass before the heads can be
 * measured or `fall()` called.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
	FileReading,
	MeshBuilder,
	PhysicsAggregate,
	PhysicsShapeType,
	Quaternion,
	type Ragdoll,
	startPhysics,
	type TransformNode,
} from "korvale";
import "korvale-loaders";
import { createRagdoll, type RagdollConfiguration } from "korvale-editor-tools";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { makeCharacter } from "../../../../tests/support/make-character.ts";
import { attachScript, openProject, playBoth } from "../../../../tests/support/node-game.ts";
import { project, startWithSceneFolder } from "../../../../tests/support/scene-folder.ts";
import { loadImportedSceneFile } from "../../../loader/import.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { computeMixamoRagdollTemplate } from "./template/template.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));
vi.mock("../../../project/progress.tsx", () => import("../../../../tests/support/progress.ts"));
// Node has no animation frames, so a timer calls back instead.
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

beforeAll(startPhysics);
startWithSceneFolder();
// Both values live in shared modules and would carry over into the next test.
afterEach(() => {
	FileReading.read = null;
	projectConfiguration.path = null;
});

/** As a user writes it. */
class Falls {
	body!: RagdollConfiguration;
	ragdoll!: Ragdoll;

	constructor(private readonly node: TransformNode) {}

	onStart() {
		this.ragdoll = createRagdoll(this.body, this.node);
	}

	/**
	 * The height of the head in the world, rounded so that it can be compared exactly. Bone names
	 * have a prefix here, "mixamorig:", so only their end is compared.
	 */
	get head(): number {
		const { bones } = this.ragdoll.skeleton;
		return Math.round(
			bones
				.find(({ name }) => name.endsWith("Head"))!
				.getTransformNode()!
				.getAbsolutePosition().y,
		);
	}
}

test("an imported character falls in its game, also turned and at half the size", async () => {
	const window = openProject();
	const { editor, scene } = window;
	await writeFile(join(project(), "assets/human.glb"), makeCharacter({ armsDown: 90, hasArmature: true, prefix: "mixamorig:" }));
	FileReading.read = async (path) => new Uint8Array(await readFile(path)).buffer;
	// The box is 100 high and its centre lies at -50, which puts its top at 0, where the
	// characters stand.
	const ground = MeshBuilder.CreateBox("ground", { width: 2000, height: 100, depth: 2000 }, scene);
	ground.position.y = -50;
	ground.physicsAggregate = new PhysicsAggregate(ground, PhysicsShapeType.BOX);
	for (const [index, size] of [1, 0.5].entries()) {
		const loaded = (await loadImportedSceneFile(scene, join(project(), "assets/human.glb"), editor))!;
		const root = loaded.meshes.find(({ parent }) => !parent)!;
		if (index === 0) {
			// Vectors are written as plain arrays. An entry without an axis keeps undefined, which
			// JSON leaves out.
			const runtimeConfiguration = computeMixamoRagdollTemplate(loaded)!.runtimeConfiguration.map((entry) => ({
				...entry,
				rotationAxis: entry.rotationAxis?.asArray(),
				boneOffsetAxis: entry.boneOffsetAxis?.asArray(),
			}));
			const record = { skeletonName: "Skeleton", scalingFactor: 100, runtimeConfiguration };
			await writeFile(join(project(), "assets/body.ragdoll"), JSON.stringify(record));
		}
		root.name = `human ${size}`;
		// Multiplied and not set, so that a scale which the import has given the root stays in it.
		root.scaling.scaleInPlace(size);
		root.rotationQuaternion = Quaternion.FromEulerAngles(0, index * 1.5, 0);
		// Far enough apart that the two don't fall onto each other, and still on the ground, which
		// reaches to 1000.
		root.position.x = index * 400;
		await attachScript(root, "falls.ts", { body: { type: "asset", value: "assets/body.ragdoll" } });
	}

	const scripts: Falls[] = [];
	const module = {
		default: class extends Falls {
			/**
			 * The game creates the scripts itself, so each one reports here for the test to reach
			 * it.
			 */
			constructor(node: TransformNode) {
				super(node);
				scripts.push(this);
			}
		},
	};
	await playBoth(window, { "falls.ts": module }, (game, mode) => {
		game.useConstantAnimationDeltaTime = true;
		const run = (frames: number) => {
			for (let frame = 0; frame < frames; frame++) {
				game.render();
			}
		};
		run(5);
		// The order in which scripts start doesn't matter, hence the sorting: 160 for the full
		// size, 80 for half of it. The mode is on both sides only to show up in the message of a
		// failure.
		expect([mode, ...scripts.map(({ head }) => head).sort((a, b) => b - a)]).toEqual([mode, 160, 80]);
		for (const { ragdoll } of scripts) {
			ragdoll.fall();
		}
		run(300);
		// Emptying the list here leaves it ready for the scripts of another run.
		for (const { head } of scripts.splice(0)) {
			expect(head).toBeLessThan(60);
			expect(head).toBeGreaterThan(0);
		}
	});
});
