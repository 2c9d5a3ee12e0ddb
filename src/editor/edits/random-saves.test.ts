import { mkdir } from "node:fs/promises";
import { type Mesh, type Node, type Scene, VertexBuffer } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { buildEveryKind } from "../../../tests/support/every-kind.ts";
import { clean, shell } from "../../../tests/support/file-shell.ts";
import { createRandom, editAtRandom, getSceneNodes, type Random } from "../../../tests/support/random-edits.ts";
import { compare, openScene, project, readFolder, scenePath, startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { saveScene } from "../../project/save/scene.ts";
import { isCollisionInstancedMesh, isMesh } from "../../tools/guards/nodes.ts";
import { clearUndoRedo, redo, undo } from "../../tools/undoredo.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();
beforeEach(clearUndoRedo);

const tools = ["EditorCamera", "ClusteredLightContainer", "CollisionMesh"];

/** What the tree lets the user select. */
const isSelectable = (node: Node) =>
	!tools.includes(node.getClassName()) && !isCollisionInstancedMesh(node) && !(isMesh(node) && (node as Mesh)._masterMesh);

function moveVertices(mesh: Node) {
	const positions = isMesh(mesh) && (mesh as Mesh).getVerticesData(VertexBuffer.PositionKind);
	if (positions) {
		(mesh as Mesh).setVerticesData(
			VertexBuffer.PositionKind,
			positions.map((value) => value + 1),
		);
	}
}

/** Straight from the objects: what a save remembers of them could be wrong. */
const readVertices = (scene: Scene) =>
	Object.fromEntries(scene.meshes.filter(isMesh).map((mesh) => [mesh.id, (mesh as Mesh).getVerticesData(VertexBuffer.PositionKind)]));

/** A disk on which a share of all changes fails. */
async function withBadDisk(random: Random, save: () => Promise<boolean>): Promise<void> {
	const share = random.pick([0.05, 0.3, 1]);
	shell.beforeChange = (operation, path) => {
		if (random.chance(share)) {
			throw new Error(`EIO: ${operation} ${path}`);
		}
	};
	await save().catch(() => {});
	shell.beforeChange = () => {};
}

test.each([1, 2, 3, 4])(
	"whatever was edited, undone and saved in vain before, a save holds all (seed %i)",
	async (seed) => {
		const window = createSelectingEditor();
		const { editor, scene, lines } = window;
		await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
		const save = () => saveScene(editor, project(), scenePath());
		const random = createRandom(seed);
		let done: string[] = [];

		/** What a save into an empty folder changes: nothing, if the one before it has left nothing out and nothing behind. */
		const saveAnew = async (save: () => Promise<boolean>) => {
			const before = await readFolder();
			await clean(scenePath());
			await mkdir(scenePath());
			expect(await save()).toBe(true);
			return compare(before, await readFolder());
		};

		for (let step = 0; step < 80; step++) {
			const nodes = getSceneNodes(editor).filter(isSelectable);
			if (nodes.length === 0) {
				undo();
				continue;
			}
			done.push(editAtRandom(window, nodes, random));
			random.pick([undo, redo, () => moveVertices(random.pick(nodes)), () => {}])();
			if (random.chance(0.2)) {
				await withBadDisk(random, save);
				expect(trouble(lines).filter((line) => !line.includes("EIO"))).toEqual([]);
				lines.length = 0;
			}
			if (random.chance(0.2)) {
				expect(await save()).toBe(true);
				expect(await saveAnew(save), done.join("\n")).toEqual([]);
				const other = await openScene();
				expect(readVertices(other.scene)).toEqual(readVertices(scene));
				expect(await saveAnew(other.save), done.join("\n")).toEqual([]);
				const isEmptied = (line: string) => line.includes("removed all files of this scene");
				expect(trouble([...lines, ...other.lines]).filter((line) => !isEmptied(line))).toEqual([]);
				done = [];
				lines.length = 0;
			}
		}
	},
	150_000,
);
