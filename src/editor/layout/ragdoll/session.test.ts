/*
 * Drives a `RagdollSession` without its tab, checking what it keeps of a file, at which scale it
 * loads models, and when a fall starts and ends. Where a preview is needed, a plain object with
 * just the required methods takes its place, so nothing is drawn. The last test still uses real
 * physics and a real `Ragdoll`.
 */
import {
	Bone,
	Matrix,
	Mesh,
	NullEngine,
	Ragdoll,
	type RagdollBodyConfiguration,
	Scene,
	Skeleton,
	startPhysics,
	type TransformNode,
	Vector3,
} from "korvale";
import { expect, onTestFinished, test, vi } from "vitest";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import type { EditorWindow } from "../../editor-window.ts";
import type { RagdollPreview } from "./preview.ts";
import { RagdollSession } from "./session.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("what a newer version has written stays in a ragdoll that is edited", async () => {
	const session = new RagdollSession({} as EditorWindow); // without a model it asks for nothing
	// The unknown keys are `friction`, inside an entry, and `solver`, at the top level. Both must
	// come back from `collect()`, and the axis must come back as an array.
	const head = { name: "head", bones: ["Head"], rotationAxis: [0, 1, 0], friction: 2 };
	const stored = { rootNodeId: "", skeletonName: "Bones", scalingFactor: 100, runtimeConfiguration: [head], solver: "soft" };
	await session.take(stored);
	session.skeletonName = "Others";
	session.configurations[0]!.name = "skull";
	expect(session.collect()).toEqual({ ...stored, skeletonName: "Others", runtimeConfiguration: [{ ...head, name: "skull" }] });
});

test("a model is shown in centimetres, and a new version of it in the scale that the user has chosen", async () => {
	projectConfiguration.path = "/game/project.kvleditor";
	onTestFinished(() => {
		projectConfiguration.path = null;
	});
	const session = new RagdollSession({ layout: { preview: {} } } as unknown as EditorWindow); // nothing is asked of it
	const scales: number[] = [];
	// `push` returns the new length, and `void` drops it, so that this resolves to nothing, as the
	// preview's `load` does.
	const load = async (_path: string, scale: number) => void scales.push(scale);
	session.show({ load, listNodes: () => [], setScale: () => {}, removeRagdoll: () => {} } as unknown as RagdollPreview);
	await session.chooseModel("/game/assets/hero.fbx");
	await session.chooseModel("/game/assets/hero.glb");
	// The user's choice. The .glb after it loads at 80 and no longer at 100, while the .korvale
	// file, another format, is back at 1.
	session.scalingFactor = 80;
	await session.chooseModel("/game/assets/hero 2.glb");
	await session.chooseModel("/game/assets/hero.korvale");
	expect(scales).toEqual([1, 100, 80, 1]);
});

test("the first press lets a character fall whose only entry was just added, and the next one ends it", async () => {
	await startPhysics();
	const scene = new Scene(new NullEngine());
	// Gravity in centimetres, the unit in which models are shown.
	scene.enablePhysics(new Vector3(0, -981, 0));
	const skin = new Mesh("skin", scene);
	skin.skeleton = new Skeleton("Skeleton", "Skeleton", scene);
	// One bone is enough: the entry that `add()` makes later gets its single body from it.
	new Bone("Hips", skin.skeleton, null, Matrix.Identity(), Matrix.Identity());
	/** The preview without drawing. */
	const preview = {
		container: { skeletons: [skin.skeleton], meshes: [skin], transformNodes: [] },
		ragdoll: null as Ragdoll | null,
		listNodes: () => [skin],
		setScale: () => {},
		wake: () => {},
		// Clears the field as well as disposing, since the session and the checks below both look
		// at `ragdoll`.
		removeRagdoll() {
			this.ragdoll?.dispose();
			this.ragdoll = null;
		},
		createRagdoll(skeleton: Skeleton, rootNode: TransformNode, entries: readonly RagdollBodyConfiguration[]) {
			this.ragdoll = new Ragdoll(skeleton, rootNode, entries);
			return this.ragdoll;
		},
	};
	const session = new RagdollSession({} as EditorWindow);
	session.show(preview as unknown as RagdollPreview);
	// There are no entries yet, so the press after this must leave the session at rest.
	session.rebuild();
	session.toggleFall();
	expect(session.isRunning).toBe(false); // there is nothing to fall
	session.add();
	// No rebuild is called between adding and pressing: this one press has to end with the body
	// made and falling.
	session.toggleFall();
	expect([session.isRunning, preview.ragdoll?.parts.length]).toEqual([true, 1]);
	session.toggleFall();
	expect(session.isRunning).toBe(false);
	scene.dispose();
});
