/*
 * Runs each edit on each kind of object and compares the outcome with a table. For every pair a
 * new object is made and selected, the scene is read, the edit is applied, and the difference is
 * put into a short text such as "+1" or "parent", or "told" if the user got a message instead. If
 * the edit left a step, one undo must restore the first reading and one redo the second. A new
 * kind or edit is tested with all the others as soon as it has its entries in the tables.
 */
import {
	FreeCamera,
	Mesh,
	MeshBuilder,
	type Node,
	type PlainRecord,
	PointLight,
	Sprite,
	StandardMaterial,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { createSelectingEditor, type SelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { SpriteManagerNode } from "../../kinds/sprites/sprite-manager-node.ts";
import { loadImportedMaterial } from "../../project/load/material-asset.ts";
import { isMesh, isNode } from "../../tools/guards/nodes.ts";
import { isNodeSerializable, setNodeLocked } from "../../tools/node/metadata.ts";
import { clearUndoRedo, redo, stack, undo } from "../../tools/undoredo.ts";
import { toast } from "../../ui/toaster.tsx";
import type { GraphObject } from "../graph-object.ts";
import type { DropPoint } from "../layout/preview/drops/drops.ts";
import { dropRows } from "../layout/preview/drops/rows.ts";
import { applyMaterialAssetToObject } from "./apply-material.ts";
import { cloneObjects } from "./clone.tsx";
import { addLevels } from "./levels-of-detail.ts";
import { pasteCopies, pasteCutNodes } from "./paste.ts";
import { removeNodes } from "./remove.ts";
import { setNewParentForGraphSelectedNodes } from "./reparent.ts";
import { toggleEnabled, toggleSerializable } from "./switches.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
// Without a factory, Vitest replaces the module's functions by mocks that return undefined;
// beforeEach gives the one needed here a material to return.
vi.mock("../../project/load/material-asset.ts");

let window: SelectingEditor;
let shelf: TransformNode;
let wall: Mesh;

beforeEach(() => {
	clearUndoRedo();
	window = createSelectingEditor();
	// The shelf is the new parent for cutting and dragging, and the wall is the mesh that gets the
	// level of detail.
	shelf = new TransformNode("shelf", window.scene);
	wall = MeshBuilder.CreateSphere("wall", { segments: 8 }, window.scene);
	vi.mocked(loadImportedMaterial).mockImplementation(async (scene) => new StandardMaterial("gold", scene));
});

const addBox = (name = "crate") => MeshBuilder.CreateBox(name, {}, window.scene);

/**
 * Each entry builds a new object in the current scene, since an edit may remove or change the one
 * before.
 */
const kinds = {
	mesh: () => addBox(),
	// A root without geometry and two boxes make three nodes, hence "-3" and "+3" in the table of
	// expectations.
	model() {
		const root = new Mesh("house.glb", window.scene);
		for (const name of ["roof", "door"]) {
			addBox(name).parent = root;
		}
		return root;
	},
	// The source box stays in the scene beside the instance, but only the instance is selected and
	// edited.
	instance: () => addBox().createInstance("copy"),
	light: () => new PointLight("lamp", Vector3.Zero(), window.scene),
	camera: () => new FreeCamera("eye", Vector3.Zero(), window.scene),
	sprite() {
		const birds = new SpriteManagerNode("birds", window.scene);
		birds.buildFromImageAbsolutePath("assets/bird.png");
		return new Sprite("crow", birds.spriteManager!);
	},
	link: () => new SceneLinkNode("street", window.scene),
	locked() {
		const box = addBox();
		setNodeLocked(box, true);
		return box;
	},
	hidden() {
		const box = addBox();
		box.setEnabled(false);
		return box;
	},
} satisfies Record<string, () => object>;

type Edit = (object: GraphObject) => unknown;
/**
 * Some of these get the object as an argument, others work on the selection, so the test has to
 * select the object before it calls them.
 */
const edits: Record<string, Edit> = {
	remove: () => removeNodes(window.editor),
	hide: (object) => "isEnabled" in object && toggleEnabled(window.editor, object), // sprites have no such icon
	"leave out": (object) => toggleSerializable(window.editor, object),
	clone: (object) => cloneObjects(window.editor, [object], {}),
	copy: (object) => pasteCopies(window.editor, [object], null, false),
	// A sprite isn't a node, so nothing happens to it here, and an empty text is expected.
	cut: (object) => isNode(object) && pasteCutNodes(window.editor, [object], shelf, false),
	"drag in the tree": () => setNewParentForGraphSelectedNodes(window.editor, shelf, false),
	"drag into the viewport": () => dropRows(window.editor, { point: new Vector3(1, 2, 3) } as DropPoint),
	material: (object) => applyMaterialAssetToObject(window.editor, object, "gold.material"),
	level: () => addLevels(window.editor, wall),
};

/** All that these edits can change, by object. */
function readScene(): Map<string, PlainRecord> {
	const { meshes, transformNodes, lights, cameras } = window.scene;
	// The editor's own camera isn't part of the user's scene.
	const nodes = [...meshes, ...transformNodes, ...lights, ...cameras].filter((node) => node !== window.editor.layout.preview.camera);
	// Values are kept as plain strings and booleans, because a reference to a live object would
	// change along with it and hide the difference.
	const read = (node: Node): PlainRecord => ({
		parent: node.parent?.id,
		place: (node as Partial<TransformNode>).position?.toString(),
		enabled: node.isEnabled(false),
		saved: isNodeSerializable(node),
		material: isMesh(node) && node.material?.name,
		level: isMesh(node) && node._masterMesh?.id,
	});
	// A manager's node may have no sprite manager yet, and then adds no sprites. Sprites aren't
	// among the scene's nodes, so they are found through these managers.
	const managers = transformNodes.flatMap((node) => (node instanceof SpriteManagerNode ? (node.spriteManager ?? []) : []));
	const sprites = managers
		.flatMap(({ sprites }) => sprites)
		.map((sprite) => [String(sprite.uniqueId), { place: sprite.position.toString() }] as const);
	return new Map([...nodes.map((node) => [node.id, read(node)] as const), ...sprites]);
}

/** What has changed, or what the user was told instead. */
function describeChange(before: Map<string, PlainRecord>, told: string): string {
	// Objects are matched by id. One that is new counts as come, and its values aren't listed as
	// changes.
	const after = readScene();
	const gone = [...before.keys()].filter((id) => !after.has(id)).length;
	const come = [...after.keys()].filter((id) => !before.has(id)).length;
	const changed = [...after].flatMap(([id, values]) =>
		Object.keys(values).filter((name) => before.has(id) && before.get(id)![name] !== values[name]),
	);
	// Zero counts and an empty message are dropped, and the Set names a property once even if
	// several objects changed it. An edit that both changes something and tells the user gives,
	// for example, "parent told", which matches neither entry.
	return [gone && `-${gone}`, come && `+${come}`, ...new Set(changed), told].filter(Boolean).join(" ");
}

/**
 * The outcome for a plain mesh, which the other kinds take over except where the next table says
 * otherwise.
 */
const done = {
	remove: "-1",
	hide: "enabled",
	"leave out": "saved",
	clone: "+1",
	copy: "+1",
	cut: "parent",
	"drag in the tree": "parent",
	"drag into the viewport": "place",
	material: "material",
	level: "level",
};

/** What differs from a mesh. */
const expected: Record<keyof typeof kinds, Partial<typeof done>> = {
	mesh: {},
	model: { remove: "-3", clone: "+3", copy: "+3", material: "told", level: "told" },
	instance: { material: "told", level: "told" },
	light: { "drag into the viewport": "told", material: "told", level: "told" },
	camera: { "drag into the viewport": "told", material: "told", level: "told" },
	// They have no icon to hide them, and stay with their manager.
	sprite: { hide: "", "leave out": "", cut: "", "drag in the tree": "", material: "told", level: "told" },
	link: { clone: "told", copy: "told", material: "told", level: "told" },
	locked: { remove: "told", cut: "told", "drag in the tree": "told", "drag into the viewport": "told", level: "told" },
	hidden: {},
};

test.each(Object.keys(kinds) as (keyof typeof kinds)[])(
	"each edit does to a %s what one expects or says why not, and undo takes it back",
	async (kind) => {
		const info = vi.spyOn(toast, "info");
		const results: PlainRecord = {};
		for (const [name, edit] of Object.entries(edits)) {
			// Messages are counted per edit, so both the toasts and the editor's lines are emptied
			// before each one.
			info.mockClear();
			window.lines.length = 0;
			// Objects of earlier edits are still in the scene. They do no harm, since only
			// differences from the reading below count.
			const object = kinds[kind]() as GraphObject;
			window.select(object);
			const before = readScene();
			// Some edits, such as the one that loads a material, finish later; awaiting the others
			// changes nothing.
			await edit(object);
			results[name] = describeChange(before, info.mock.calls.length + window.lines.length > 0 ? "told" : "");
			const after = readScene();
			// An edit that was refused leaves no step to undo. Otherwise a single undo must be
			// enough, so an edit split into several steps fails here.
			if (stack.length > 0) {
				undo();
				expect(readScene(), `undo of "${name}"`).toEqual(before);
				redo();
				// As the readings are keyed by id, a redone copy must come back under the id it
				// had before.
				expect(readScene(), `redo of "${name}"`).toEqual(after);
			}
			// Without this, the next edit would find the old step on the stack and undo that if it
			// made none itself.
			clearUndoRedo();
		}
		// All edits are compared at once, so a failure shows every outcome that differs for this
		// kind.
		expect(results).toEqual({ ...done, ...expected[kind] });
	},
);
