import { expect, test, vi } from "vitest";
import type { EditorWindow } from "../../editor-window.ts";
import { RagdollSession } from "./session.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("what a newer version has written stays in a ragdoll that is edited", async () => {
	const session = new RagdollSession({} as EditorWindow); // without a model it asks for nothing
	const head = { name: "head", bones: ["Head"], rotationAxis: [0, 1, 0], friction: 2 };
	const stored = { rootNodeId: "", skeletonName: "Bones", scalingFactor: 100, runtimeConfiguration: [head], solver: "soft" };
	await session.take(stored);
	session.skeletonName = "Others";
	session.configurations[0]!.name = "skull";
	expect(session.collect()).toEqual({ ...stored, skeletonName: "Others", runtimeConfiguration: [{ ...head, name: "skull" }] });
});
