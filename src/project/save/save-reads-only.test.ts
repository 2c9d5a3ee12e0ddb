/*
 * Records all values that can be reached from a scene before and after a save, and compares the
 * two records path by path. The scene is filled first, so that the save has something to go
 * through.
 */
import { expect, test, vi } from "vitest";
import { buildEveryKind } from "../../../tests/support/every-kind.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { project, scenePath, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import { saveScene } from "./scene.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();

/** All that can be reached from an object, value by value. */
function describe(root: object): Map<string, unknown> {
	const values = new Map<string, unknown>();
	// Objects can refer back to each other. Each is visited once, under the path that reaches it
	// first; otherwise the walk might not end.
	const seen = new Set<object>();
	const visit = (value: unknown, path: string) => {
		if (typeof value !== "object" || value === null) {
			values.set(path, value);
		} else if (!seen.has(value)) {
			seen.add(value);
			values.set(path, value.constructor?.name);
			for (const [key, inner] of Object.entries(value)) {
				visit(inner, `${path}.${key}`);
			}
		}
	};
	visit(root, "scene");
	return values;
}

test("a save reads the scene and changes nothing in it", async () => {
	const { editor, scene } = createSceneEditor();
	await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
	// Bones turn their angles into quaternions when they are first asked where they are.
	for (const bone of scene.skeletons.flatMap(({ bones }) => bones)) {
		bone.getLocalMatrix();
	}
	const before = describe(scene);
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const after = describe(scene);
	// Paths of both records count, so a value that the save adds is found as well as one that it
	// removes.
	expect([...new Set([...before.keys(), ...after.keys()])].filter((path) => before.get(path) !== after.get(path))).toEqual([]);
});
