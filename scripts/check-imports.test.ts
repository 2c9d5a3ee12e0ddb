/*
 * Feeds short pieces of source text, each with a made-up path, to the two checks of the import
 * script and compares the faults they return. Both checks work on the path and text alone, so the
 * files named here need not exist. Tables of forbidden examples are each followed by a table of
 * permitted ones that come close to them. Importing the script doesn't scan the repository,
 * because it does that only when it is the program that was started.
 */
import { expect, test } from "vitest";

// The script is plain JavaScript, so its types stand here.
const script = new URL("./check-imports.mjs", import.meta.url).href;
type Check = (file: string, text: string) => string[];
const { findForbiddenImports, findRawLists }: { findForbiddenImports: Check; findRawLists: Check } = await import(script);

test.each([
	["packages/korvale/src/scene/scene.ts", 'import { files } from "desktop-shell/page";', "korvale may import: nothing of this repository."],
	["packages/korvale-loaders/src/index.ts", 'export * from "korvale-editor-tools";', "korvale-loaders may import: korvale."],
	["src/tools/os.ts", 'import { loadScene } from "../project/load/scene.ts";', "src/tools may import"],
	["src/main-process/quit.ts", 'const page = await import("../dashboard/main.tsx");', "src/main-process may import"],
	["src/index.ts", 'import "./editor/main.tsx";', "src/main-process may import"],
	["src/project/moves/follow.ts", 'import { getAssetKind } from "../../assets/kind.ts";', "src/project may import"],
	["src/assets/ragdoll.tsx", 'import Ragdoll from "../editor/layout/ragdoll/editor.tsx";', "src/assets may import"],
	["src/editor/layout/graph/graph.tsx", 'import { Preview } from "../preview/preview.tsx";', "lies inside another panel"],
	["src/editor/layout/preview/preview.tsx", 'import type { GraphTreeNode } from "../graph/tree-node.ts";', "lies inside another panel"],
])("%s must not say %s", (file, text, reason) => {
	// The comment line in front makes the pattern find an import after a line break, not just at
	// the start of the text. The array demands exactly one fault. From the graph panel,
	// "../preview/preview.tsx" stays in the layer src/editor, so only the comparison of panels,
	// "graph" with "preview", can report it.
	expect(findForbiddenImports(file, `// a comment\n${text}\n`)).toEqual([expect.stringContaining(reason)]);
});

// Each row passes for a different reason: for example, "three/webgpu" is no package of this
// repository, and src/assets/index.ts is a layer of its own, unlike its neighbour kind.ts.
test.each([
	["packages/korvale/src/scene/scene.ts", 'import { Vector3 } from "../maths/index.ts";\nimport { Group } from "three/webgpu";'],
	["src/project/save/save.ts", 'import type { Editor } from "../../editor/main.tsx";'],
	["src/editor/layout/graph/graph.tsx", 'import { NumberField } from "../../fields/number.tsx";'],
	["src/editor/layout/graph/graph.tsx", 'import { saveProject } from "../../../project/save/save.ts";'],
	["src/project/moves/follow.ts", 'import { isPackage } from "../../assets/index.ts";'],
	["src/assets/ragdoll.tsx", 'const load = () => import("../editor/layout/ragdoll/editor.tsx");'],
	["packages/korvale/src/scene/scene.test.ts", 'import { openTestPage } from "../../../../tests/support/test-page.ts";'],
])("%s may say %s", (file, text) => {
	expect(findForbiddenImports(file, text)).toEqual([]);
});

test.each([
	"for (const light of scene.lights) {",
	"const camera = this.scene?.cameras.find(isUsed);",
	"return preview.scene!.getNodeByName(name);",
	"mesh\n\t.getScene()\n\t.lights.map(getShadowMap)",
	"const { meshes, lights } = scene;",
	"const { particleSystems } = node.getScene();",
	"export const indexMeshes = ({ meshes }: Scene) => meshes.length;",
	"list_materials: ({ materials }) => materials.map(describe),",
])("the editor must not read the lists of a scene itself: %s", (text) => {
	// One destructuring gives one fault, even if it takes both meshes and lights.
	expect(findRawLists("src/editor/edits/some.ts", `// a comment\n${text}\n`)).toEqual([
		expect.stringContaining("src/tools/scene/contents.ts"),
	]);
	// The same text is accepted in a folder on the list of exceptions, in a test, and outside
	// src/.
	expect(findRawLists("src/loader/thumbnails/some.ts", text)).toEqual([]);
	expect(findRawLists("src/editor/edits/some.test.ts", text)).toEqual([]);
	expect(findRawLists("packages/korvale/src/scene/some.ts", text)).toEqual([]);
});

// These come close to the patterns: in `readSceneFile(path)`, "Scene" is followed by more of the
// name, and `lists.meshes` doesn't follow a scene.
test.each([
	'import { lights } from "./scene.ts";',
	"const { scene, lists } = loading;\nfor (const mesh of lists.meshes) {",
	"const { materials } = await readSceneFile(path);",
	"scene.activeCamera = camera;",
])("the editor may say: %s", (text) => {
	expect(findRawLists("src/editor/edits/some.ts", text)).toEqual([]);
});
