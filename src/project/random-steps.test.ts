/*
 * Plays random steps on a scene folder inside a git repository and keeps a plain model of what the
 * folder must hold. In `Work`, `disk` is this model, `window` is an opened scene, and `_base` is
 * what that window showed when it last read or wrote. Steps change the files through the real save
 * code, git or plain writes, while `_join` and `mergeThings` work out the expected result
 * independently. `open()` compares the two, so a mistake in a save can surface several steps
 * later.
 */
import { copyFile, readdir, readFile, writeFile } from "node:fs/promises";
import { basename, join, relative } from "node:path";
import {
	type AbstractMesh,
	FileReading,
	type Material,
	Mesh,
	MeshBuilder,
	NullEngine,
	Scene,
	SceneSerializer,
	StandardMaterial,
	TransformNode,
} from "korvale";
import { expect, test, vi } from "vitest";
import { shell } from "../../tests/support/file-shell.ts";
import { gitIn, tryGitIn } from "../../tests/support/git.ts";
import { createRandom } from "../../tests/support/random-edits.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { numberIds, openScene, project, scenePath, startWithSceneFolder } from "../../tests/support/scene-folder.ts";
import { cloneObjects } from "../editor/edits/clone.tsx";
import { pasteCopies } from "../editor/edits/paste.ts";
import { removeObjects } from "../editor/edits/remove.ts";
import { renameObject } from "../editor/edits/rename.ts";
import { loadImportedSceneFile } from "../loader/import.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { clearUndoRedo, getNextStep, undo } from "../tools/undoredo.ts";
import { loadScene } from "./load/scene.ts";
import { followMovesInScene } from "./moves/follow.ts";
import { linkToSourceAsset } from "./reload/followed-model.ts";
import { reloadMeshes } from "./reload/meshes.ts";
import { replaceMaterial } from "./reload/replace-material.ts";
import { saveScene } from "./save/scene.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));
vi.mock("../tools/project-trust.ts", () => ({ isProjectTrusted: async () => true }));

startWithSceneFolder();

/** What the user knows of an object. A mesh has as many rows of vertices as `rows` says, an empty node none. */
interface Thing {
	name: string;
	rows: number;
	parent: string | null;
}

/** By id, as plain text: two states are the same when their texts are. */
type Things = Map<string, string>;

const toThing = (text: string): Thing => JSON.parse(text);

function look(scene: Scene): Things {
	const nodes = [...scene.transformNodes, ...scene.meshes];
	// Ids become the keys of the map, so a doubled one would silently drop a node from the
	// comparison.
	expect(new Set(nodes.map(({ id }) => id)).size, "no object is there twice").toBe(nodes.length);
	return new Map(
		nodes.map((node) => {
			const mesh = node instanceof Mesh ? node : null;
			// A ground with n subdivisions has (n + 1)² vertices: 3 rows give 16, and √16 − 1 is 3
			// again. A mesh that has lost its vertices gives −1 and can't pass for an empty node.
			const rows = mesh ? Math.sqrt(mesh.getTotalVertices()) - 1 : 0;
			// `setRows` puts the number into the metadata and into the geometry. They differ here
			// if a record was paired with the vertices of another version.
			expect(node.metadata?.rows ?? 0, `${node.name}: the record and the geometry are from the same hand`).toBe(rows);
			return [node.id, JSON.stringify({ name: node.name, rows, parent: node.parent?.id ?? null } satisfies Thing)];
		}),
	);
}

/** What a user sees of a folder that holds `things`: those below a missing parent stand at the top for now. */
function see(things: Things, hidden: ReadonlySet<string>): Things {
	const shown = [...things].filter(([id]) => !hidden.has(id));
	return new Map(
		shown.map(([id, text]) => {
			const { parent, ...thing } = toThing(text);
			// Only this view drops the parent. The id stays in `things`, so the node returns below
			// its parent once the parent's file is readable again.
			const isShown = parent !== null && things.has(parent) && !hidden.has(parent);
			// `parent` has to come last, since texts are compared and `look()` writes name, rows
			// and parent in this order.
			return [id, JSON.stringify({ ...thing, parent: isShown ? parent : null })];
		}),
	);
}

/**
 * Ordered by id, so that the order in which nodes were created or loaded doesn't count.
 */
const sort = (things: Things) => [...things].sort(([a], [b]) => (a < b ? -1 : 1));

function setRows(mesh: Mesh, rows: number) {
	const source = MeshBuilder.CreateGround("source", { width: 10, height: 10, subdivisions: rows }, mesh.getScene());
	source.geometry!.applyToMesh(mesh);
	source.dispose();
	// A new object, so that whoever still holds the former metadata keeps the former number.
	mesh.metadata = { ...mesh.metadata, rows };
}

const git = (...args: string[]) => gitIn(project(), ...args);

const tryGit = (...args: string[]) => tryGitIn(project(), ...args);

/** What git makes of two people's work: it joins their changes line by line. Where it can't, `theirs` counts. */
function mergeThings(base: Things, ours: Things, theirs: Things, contested: ReadonlySet<string>): Things {
	const merged: Things = new Map();
	for (const id of new Set([...ours.keys(), ...theirs.keys()])) {
		const [before, own, other] = [base, ours, theirs].map((things) => things.get(id));
		// What the other side has counts here, also if it has removed the object: then nothing is
		// set, and the object is gone from the result.
		if (contested.has(id) || own === before) {
			other !== undefined && merged.set(id, other);
		} else if (other === before) {
			own !== undefined && merged.set(id, own);
		} else if (before && own && other) {
			// Both have changed the object, so it is merged by field. If ours renamed A to B and
			// theirs went from 1 row to 2, the result is B with 2 rows.
			const changes = Object.entries(toThing(other)).filter(([key, value]) => value !== toThing(before)[key as keyof Thing]);
			merged.set(id, JSON.stringify({ ...toThing(own), ...Object.fromEntries(changes) }));
		}
	}
	return merged;
}

/**
 * `content` is the text from before the damage, for `mend()` to write back. `isReadable` is true
 * if the object can still be loaded from the damaged file.
 */
type Damages = Map<string, { path: string; content: string; isReadable: boolean }>;
type Window = Awaited<ReturnType<typeof openScene>>;

class Work {
	/** What the folder must hold. */
	disk: Things = new Map();
	/** Objects whose files are damaged at present, with what these held. */
	damaged: Damages = new Map();
	/**
	 * Damaged files are committed as they lie, so a commit has to remember the damage along with
	 * the things.
	 */
	readonly commits: { name: string; things: Things; damaged: Damages }[] = [];
	/**
	 * `things` is the state including the work that was set aside, `base` the one without it. Null
	 * while nothing is set aside.
	 */
	private _stashed: { base: Things; things: Things } | null = null;
	window!: Window;
	/** What the window showed when it last read or wrote the folder. */
	private _base: Things = new Map();
	/**
	 * Also goes up for renames and in the scenes of colleagues, so that no two of them give the
	 * same name.
	 */
	private _count = 0;

	constructor(readonly random: ReturnType<typeof createRandom>) {}

	async begin(count: number) {
		const { editor, scene } = createSceneEditor();
		for (let index = 0; index < count; index++) {
			this.create(scene);
		}
		expect(await saveScene(editor, project(), scenePath())).toBe(true);
		this.disk = look(scene);
		// Ignored files stay out of the commits, and `git clean` without `-x` leaves them where
		// they are.
		await writeFile(join(project(), ".gitignore"), "trash\n");
		git("init", "-q");
		// `checkOut()` picks from the commits, so there must be one before the first step.
		this.commit();
		await this.open();
	}

	create(scene: Scene) {
		// Listed before the new node exists, so that it can't become its own parent.
		const nodes = [...scene.transformNodes, ...scene.meshes];
		const name = `Object ${++this._count}`;
		const node = this.random.chance(0.7) ? new Mesh(name, scene) : new TransformNode(name, scene);
		if (node instanceof Mesh) {
			setRows(node, this.random.pick([1, 2, 3]));
		}
		node.parent = nodes.length > 0 && this.random.chance(0.5) ? this.random.pick(nodes) : null;
	}

	/**
	 * Makes one random change. A kind that doesn't fit the picked node ends up as a rename:
	 * reshaping an empty node, or removing one that has children.
	 */
	edit(scene: Scene) {
		const nodes = [...scene.transformNodes, ...scene.meshes];
		const node = this.random.pick(nodes);
		const kind = this.random.pick(["create", "rename", "reshape", "remove"]);
		if (kind === "create") {
			this.create(scene);
		} else if (kind === "reshape" && node instanceof Mesh) {
			// A new geometry of the same shape would be an edit that the list doesn't show.
			setRows(node, this.random.pick([1, 2, 3, 4].filter((rows) => rows !== node.metadata?.rows)));
		} else if (kind === "remove" && node.getChildren().length === 0) {
			node.dispose();
		} else {
			node.name = `Object ${++this._count}`;
		}
	}

	/** Of two versions between marks, the first one is read. */
	private _listHidden() {
		// Files that are empty or cut in half can't be read, so their objects are missing from the
		// window until they are mended or saved anew.
		return new Set([...this.damaged].flatMap(([id, { isReadable }]) => (isReadable ? [] : id)));
	}

	/**
	 * The former window is dropped with its unsaved edits.
	 */
	async open() {
		this.window = await openScene();
		this._base = look(this.window.scene);
		expect(sort(this._base)).toEqual(sort(see(this.disk, this._listHidden())));
	}

	/** The folder after a save: what the window's user has changed is as there, all else as it was. */
	private _join(base: Things, now: Things): Things {
		const joined = new Map(this.disk);
		for (const id of new Set([...base.keys(), ...now.keys()])) {
			const text = now.get(id);
			// The window's user hasn't touched this object, so the disk keeps its version, even if
			// somebody else has changed or removed it meanwhile.
			if (text === base.get(id)) {
				continue;
			}
			if (text === undefined) {
				joined.delete(id);
			} else {
				// For a new object this stays empty, so that all of its fields count as changes.
				const before: Partial<Thing> = base.has(id) ? toThing(base.get(id)!) : {};
				const changes = Object.entries(toThing(text)).filter(([key, value]) => value !== before[key as keyof Thing]);
				// Only changed fields replace those on the disk: a rename in the window keeps the
				// rows that a colleague has saved. An object that is gone from the disk returns
				// whole, from `text`.
				joined.set(id, JSON.stringify({ ...toThing(this.disk.get(id) ?? text), ...Object.fromEntries(changes) }));
			}
		}
		return joined;
	}

	async save() {
		const now = look(this.window.scene);
		const joined = this._join(this._base, now);
		expect(await this.window.save()).toBe(true);
		this._adopt(joined, this._base, now);
		// This is what the window shows and not `joined`, because the window doesn't learn what
		// others have saved. With `joined`, its next save would seem to revert their changes.
		this._base = now;
	}

	private _adopt(joined: Things, base: Things, now: Things) {
		for (const id of new Set([...base.keys(), ...now.keys()])) {
			if (base.get(id) !== now.get(id)) {
				// The save has written this object anew, so its file is whole again. If the damage
				// stayed listed, `mend()` would write outdated content over it.
				this.damaged.delete(id);
			}
		}
		this.disk = joined;
	}

	/** The window ends in the middle of a save. Either all of it has happened, or nothing. */
	async kill(between: () => void) {
		const now = look(this.window.scene);
		const before = this.disk;
		const joined = this._join(this._base, now);
		// Ends the save at one of the next 40 changes: the pick gives 0 to 39, and 1 is added. A
		// save that needs fewer changes finishes first, which is why both outcomes are awaited.
		shell.endsAtChange = shell.changes + this.random.pick([...Array(40).keys()]) + 1;
		const save = this.window.save();
		await Promise.race([save, shell.ended()]);
		shell.goOn();
		between();
		// `checkOut()` assigns a new map, so another identity means that `between` has reset the
		// folder. Nothing of the interrupted save may show up then.
		const isReset = this.disk !== before;
		const trashed = await readdir(join(project(), "trash"));
		this.window = await openScene();
		expect((await readdir(join(project(), "trash"))).length).toBeLessThanOrEqual(trashed.length + 1);
		const seen = sort(look(this.window.scene));
		const hidden = this._listHidden();
		// A completed save has rewritten the damaged files of objects that the window changed, so
		// only untouched ones stay hidden.
		const isNew =
			!isReset &&
			JSON.stringify(seen) === JSON.stringify(sort(see(joined, new Set([...hidden].filter((id) => this._base.get(id) === now.get(id))))));
		// Otherwise `disk` stays at the old state. A mixture equals neither of the two, and fails
		// in the comparison that `open()` makes.
		if (isNew) {
			this._adopt(joined, this._base, now);
		}
		await this.open();
	}

	commit() {
		git("add", "-A");
		// Without `--allow-empty`, git fails when nothing has changed since the last commit.
		git("commit", "-q", "--allow-empty", "-m", "Work");
		// Copies, since later steps change `damaged` in place.
		this.commits.push({ name: git("rev-parse", "HEAD"), things: new Map(this.disk), damaged: new Map(this.damaged) });
	}

	/** Puts the folder back to one of the commits, whatever lies in it. */
	checkOut() {
		// The window isn't reopened: its next save has to join its changes into whatever state
		// lies there now.
		const { name, things, damaged } = this.random.pick(this.commits);
		git("reset", "-q", "--hard", name);
		// The reset leaves untracked files behind, such as those of objects that were saved but
		// not committed.
		git("clean", "-fdq");
		this.disk = new Map(things);
		this.damaged = new Map(damaged);
	}

	/** A colleague has worked on the same state elsewhere, and both have saved. */
	async merge() {
		// Both sides must start from complete files, since `mergeThings` knows nothing of damage.
		await this.mend();
		this.commit();
		const base = new Map(this.disk);
		const clone = join(project(), "trash/clone");
		// Starts at the commit just made. It is detached, so that the colleague's commit doesn't
		// move the project's own branch.
		git("worktree", "add", "-q", "--detach", clone);
		const { editor, scene } = createSceneEditor();
		const path = join(clone, relative(project(), scenePath()));
		await loadScene(editor, clone, path);
		for (let count = 0; count < 4; count++) {
			this.edit(scene);
		}
		const theirs = look(scene);
		expect(await saveScene(editor, clone, path)).toBe(true);
		gitIn(clone, "add", "-A");
		gitIn(clone, "commit", "-q", "--allow-empty", "-m", "Their work");
		const name = gitIn(clone, "rev-parse", "HEAD");
		// The commit stays in the shared repository when its worktree goes, so it can still be
		// merged by name.
		git("worktree", "remove", "--force", clone);

		await this.colleague();
		this.commit();
		// Conflicts make this fail, which is fine: `_resolve` settles them.
		tryGit("merge", "-q", "--no-edit", name);
		await this._resolve(name, base, theirs);
	}

	/** Some work is set aside for a while, and comes back onto whatever is there by then. */
	async stash() {
		// One call sets work aside, and a later one brings it back onto the state that other steps
		// have produced since.
		if (this._stashed) {
			const { base, things } = this._stashed;
			this._stashed = null;
			await this.mend();
			this.commit();
			tryGit("stash", "apply", "-q");
			await this._resolve("stash@{0}", base, things);
			git("stash", "drop", "-q");
			return;
		}
		await this.mend();
		this.commit();
		const base = new Map(this.disk);
		await this.colleague();
		git("add", "-A");
		// `diff --quiet` fails when there are differences, so this branch runs only if there is
		// something to stash.
		if (!tryGit("diff", "--cached", "--quiet")) {
			this._stashed = { base, things: this.disk };
			git("stash", "push", "-q");
			// Git has put the files back to the last commit, which was made from this state.
			this.disk = base;
		}
	}

	/** Takes the other version of each object for which git has left two. */
	private async _resolve(other: string, base: Things, theirs: Things) {
		const contested = new Set<string>();
		for (const file of git("diff", "--name-only", "--diff-filter=U").split("\n").filter(Boolean)) {
			contested.add(basename(file, ".json"));
			// Fails if the other side has removed the file, which then goes here, too.
			if (tryGit("checkout", other, "--", file)) {
				// The record names the file that holds its vertices. Both must come from the same
				// side, or the rows in the metadata wouldn't match the geometry.
				const [, data] = /"delayLoadingFile": "([^"]+)"/.exec(git("show", `${other}:${file}`)) ?? [];
				data && git("checkout", other, "--", data);
			} else {
				git("rm", "-q", "-f", file);
			}
		}
		this.disk = mergeThings(base, this.disk, theirs, contested);
		this.commit();
	}

	private async _findFile(id: string): Promise<string> {
		// Meshes here have at least one row and empty nodes none, so `rows` tells which folder the
		// file is in.
		return join(scenePath(), toThing(this.disk.get(id)!).rows > 0 ? "meshes" : "nodes", `${id}.json`);
	}

	async damage() {
		// A file that is damaged already is left out, since its damaged text would be remembered
		// as the content to restore.
		const id = this.random.pick([...this.disk.keys()].filter((id) => !this.damaged.has(id)));
		const path = await this._findFile(id);
		const content = await readFile(path, "utf8");
		// Both sides hold the same text, so the object reads the same whichever is chosen.
		const conflict = `<<<<<<< HEAD\n${content}\n=======\n${content}\n>>>>>>> other\n`;
		const damage = this.random.pick(["", content.slice(0, content.length / 2), conflict]);
		await writeFile(path, damage);
		this.damaged.set(id, { path, content, isReadable: damage === conflict });
	}

	async mend() {
		for (const [id, { path, content }] of this.damaged) {
			await writeFile(path, content);
			this.damaged.delete(id);
		}
	}

	/**
	 * Edits that are all undone, while assets are renamed and replaced. Then everything is as it was, with the new names, and the new
	 * versions of model and material.
	 */
	async undoFarBack() {
		const { editor, scene } = this.window;
		Object.assign(editor.layout, { animations: { state: {}, setEditedObject() {}, refresh() {} } });
		const before = sort(look(scene));
		// Collected before the crane is loaded, so the random edits pick from the user's own nodes
		// only.
		const nodes = [...scene.transformNodes, ...scene.meshes];
		// The former objects stay unchanged, because the loop below assigns new ones. That is what
		// allows putting them back at the end.
		const formerMetadata = nodes.map(({ metadata }) => metadata);
		const path = join(project(), "crane.korvale");
		const writeCrane = async (size: number) => {
			const source = new Scene(new NullEngine());
			MeshBuilder.CreateBox("arm", { size }, source).parent = new TransformNode("crane", source);
			await writeFile(path, JSON.stringify(await SceneSerializer.SerializeAsync(source)));
		};
		await writeCrane(1);
		projectConfiguration.path = join(project(), "project.kvleditor");
		FileReading.read = async (name) => (await readFile(name)).buffer.slice(0) as ArrayBuffer;
		const loaded = await loadImportedSceneFile(scene, path, editor);
		expect(loaded, this.window.lines.at(-1)).not.toBeNull();
		const [crane] = loaded!.transformNodes;
		linkToSourceAsset(crane!, "crane.korvale");
		const { id } = crane!;
		let paint: Material = new StandardMaterial("paint", scene);
		for (const node of nodes) {
			node.metadata = { ...node.metadata, scripts: [{ key: "0.ts" }] };
			// Empty nodes have no material: for them `false` is assigned, which changes nothing.
			Object.assign(node, node instanceof Mesh && { material: paint });
		}
		clearUndoRedo();
		const edits: ((node: TransformNode | AbstractMesh) => unknown)[] = [
			(node) => removeObjects(editor, [node]),
			(node) => renameObject(node, `${node.name}!`),
			(node) => cloneObjects(editor, [node], { shareSkeleton: true }),
			(node) => pasteCopies(editor, [node], null, false),
			undo,
		];
		for (let count = 0; count < 12; count++) {
			// Earlier rounds may have removed nodes. If none is left, the round only moves the
			// script and replaces the material.
			const present = nodes.filter((node) => node._isInScene);
			present.length > 0 && this.random.pick(edits)(this.random.pick(present));
			// Round 0 turns 0.ts into 1.ts, and round 11 turns 11.ts into 12.ts. Nodes that are
			// out of the scene at that moment must follow as well, since undoing brings them back.
			followMovesInScene(scene, new Map([[`src/${count}.ts`, `src/${count + 1}.ts`]]));
			paint = replaceMaterial(paint, { ...paint.serialize(), alpha: count / 20 })!;
		}
		await writeCrane(2);
		expect(await reloadMeshes(editor, "crane.korvale", path)).toBe(1);
		while (getNextStep("undo")) {
			undo();
		}
		for (const node of nodes) {
			expect(node.metadata!.scripts).toEqual([{ key: "12.ts" }]);
			expect(node instanceof Mesh ? node.material : paint).toBe(paint);
		}
		FileReading.read = projectConfiguration.path = null;
		const present = scene.getTransformNodeById(id)!;
		// The box is centred, so size 2 reaches up to 1. The model that was loaded first had size
		// 1 and would give 0.5.
		expect(present.getChildMeshes()[0]!.getBoundingInfo().boundingBox.maximum.x).toBe(1);
		present.dispose();
		clearUndoRedo();
		// Takes off the scripts and the paint, so that the window's next save finds no trace of
		// this step.
		for (const [index, node] of nodes.entries()) {
			node.metadata = formerMetadata[index]!; // of the same nodes
			Object.assign(node, node instanceof Mesh && { material: null });
		}
		paint.dispose();
		expect(sort(look(scene))).toEqual(before);
	}

	/** In the file manager. The copy gets an id when the scene is opened, and keeps it from the next save on. */
	async copy() {
		// The whole view becomes the model below, so no object may be hidden by damage.
		await this.mend();
		const id = this.random.pick([...this.disk.keys()]);
		const path = await this._findFile(id);
		await copyFile(path, path.replace(/\.json$/, " (2).json"));
		this.window = await openScene();
		const seen = look(this.window.scene);
		const added = [...seen].filter(([id]) => !this.disk.has(id));
		// The copy differs from its original by the id alone.
		expect(added.map(([, text]) => text)).toEqual([see(this.disk, new Set()).get(id)]);
		expect(await this.window.save()).toBe(true);
		this.disk = seen;
		this._base = seen;
	}

	/** Somebody else opens the scene, edits it and saves. */
	async colleague() {
		// `window` and `_base` of the open scene are left alone: it doesn't know of this save, and
		// joins its own changes later.
		const window = await openScene();
		const base = look(window.scene);
		this.edit(window.scene);
		const now = look(window.scene);
		const joined = this._join(base, now);
		expect(await window.save()).toBe(true);
		this._adopt(joined, base, now);
	}
}

/**
 * A list such as "7,8" in the environment replaces the four usual seeds.
 */
const seeds = process.env.KORVALE_SEEDS?.split(",").map(Number) ?? [1, 2, 3, 4];

// The first seed gets a large scene with few steps, the others 30 objects with 60 steps.
test.each(seeds.map((seed, index) => (index === 0 ? [500, 25, seed] : [30, 60, seed])))(
	"whatever happens to a scene folder of %i objects in %i steps, none is lost, doubled or mixed (seed %i)",
	async (size, stepCount, seed) => {
		const random = createRandom(seed);
		numberIds();
		const work = new Work(random);
		await work.begin(size);
		// Editing and saving are listed twice, which gives them two chances to be picked.
		const steps: Record<string, () => unknown> = {
			edit: () => work.edit(work.window.scene),
			"edit again": () => work.edit(work.window.scene),
			save: () => work.save(),
			"save again": () => work.save(),
			reopen: () => work.open(),
			kill: () => work.kill(() => {}),
			"kill and check out": () => work.kill(() => work.checkOut()),
			commit: () => work.commit(),
			"check out": () => work.checkOut(),
			damage: () => work.damage(),
			mend: () => work.mend(),
			copy: () => work.copy(),
			"undo far back": () => work.undoFarBack(),
			colleague: () => work.colleague(),
			merge: () => work.merge(),
			stash: () => work.stash(),
		};
		const done: string[] = [];
		for (let step = 0; step < stepCount; step++) {
			const name = random.pick(Object.keys(steps));
			done.push(name);
			try {
				await steps[name]!();
			} catch (error) {
				// The steps so far are put in front of the message, since a failure often stems
				// from an earlier step than the one that notices it.
				throw new Error(`after ${done.join(", ")}: ${error instanceof Error ? error.message : error}`, { cause: error });
			}
		}
		// With all files mended nothing is hidden, so this last comparison covers the complete
		// model.
		await work.mend();
		await work.open();
	},
	300_000,
);
