/*
 * Writes a scene filled by `buildEveryKind` into a map in memory, reads that map into a second
 * scene and compares the two. `save` and `load` play the caller of each kind's `file`, with stubs
 * for assets, materials and progress. They share nothing but the map from file names to bytes, and
 * both go through `kinds` in its order, so that objects are read after those they refer to.
 * Failures and warnings are collected instead of thrown: an empty list means that all went well.
 */
import { Animation, AnimationGroup, ClusteredLightContainer, type Node, NullEngine, type PlainRecord, Scene, TransformNode } from "korvale";
import { expect, test, vi } from "vitest";
import { buildEveryKind } from "../../../tests/support/every-kind.ts";
import { kinds } from "../index.ts";
import type { SceneLoading, SceneMemory, SceneSaving } from "./scene-file-kind.ts";

// Nothing stands in for a page here: a packer reads and writes scene folders in Node.js.

type Files = Map<string, Uint8Array>;

const createMemory = (): SceneMemory => ({
	unreadLevels: new WeakMap(),
	unknownSections: new WeakMap(),
	assetCopies: new Map(),
	materials: new Map(),
});

async function save(scene: Scene): Promise<Files> {
	const files: Files = new Map();
	const getName = (folder: string, entry: string) => `${folder}/${entry}`;
	const saving: SceneSaving = {
		relativeScenePath: "assets/main.scene",
		files: createMemory(),
		mergeMaterial: (record) => record,
		readAssets: async () => new Map(),
		getName,
		isStored: () => false,
		getOthers: () => null,
		getFormer: () => undefined,
		async save(folder, entry, _, getText) {
			const needed: Promise<void>[] = [];
			// `getText` hands over promises for further data through its callback, while it makes
			// the text.
			const text = getText((data) => needed.push(data));
			// The result is either a string or a pair of text and bytes, which are joined into one
			// text here.
			const whole = typeof text === "string" ? text : text[0] + new TextDecoder().decode(text[1]);
			files.set(getName(folder, entry), new TextEncoder().encode(whole));
			// Without this wait, `save` could return a map that still lacks data files.
			await Promise.all(needed);
		},
		async saveData(_, { name }, __, getBytes) {
			files.set(name, getBytes());
		},
	};
	for (const { file, list } of kinds) {
		const saver = file?.startSaving(saving, scene);
		// A file's own `find` goes before the kind's `list`. Kinds without a file yield nothing to
		// save.
		for (const object of (file && (file.find ?? list)?.(scene)) ?? []) {
			await saver?.save(object);
		}
	}
	return files;
}

async function load(files: Files, scene: Scene): Promise<unknown[]> {
	const failures: unknown[] = [];
	const loading: SceneLoading = {
		scene,
		lists: scene,
		make: (create) => create(),
		rootUrl: "/project/",
		readAssets: async () => new Map(),
		files: createMemory(),
		async *read(names) {
			for (const name of names) {
				// A name without content yields an error in its place, so the entries after it are
				// still read.
				yield { name, content: files.get(name) ?? new Error(`${name} is missing`) };
			}
		},
		parse: (_, content) => JSON.parse(new TextDecoder().decode(content as Uint8Array)) as PlainRecord, // a missing file fails here
		fail: (...failure) => failures.push(failure),
		warn: (message) => failures.push(message),
		copies: new Map(),
		splats: new Map(),
		getNewest: (material) => material,
		agreeOnMaterials: async () => [],
		rememberData() {},
		claim() {},
		awaitParent() {},
		add() {},
		step() {},
		yielder: { yieldIfDue: () => undefined },
	};
	for (const { file } of kinds) {
		// Entries are passed without their folder: "lights/a.json" becomes "a.json". Only the
		// first folder of a kind is searched.
		const entries = [...files.keys()].filter((name) => name.startsWith(`${file?.folders[0]}/`));
		await file?.load(
			entries.map((name) => name.slice(name.indexOf("/") + 1)),
			loading,
		);
	}
	return failures;
}

test("kinds read and write their files without a page", async () => {
	const [scene, other] = [new Scene(new NullEngine()), new Scene(new NullEngine())];
	const container = new ClusteredLightContainer("container", [], scene);
	await buildEveryKind(scene, container);
	expect(await load(await save(scene), other)).toEqual([]);
	const names = (nodes: Node[]) => nodes.map(({ id }) => id).sort();
	const lists = ({ meshes, transformNodes, cameras }: Scene) => [meshes, transformNodes, cameras].map((list) => names(list));
	expect(lists(other)).toEqual(lists(scene));
	// The container itself isn't expected in the second scene. Its lights are, in the scene's
	// ordinary list.
	expect(names(other.lights)).toEqual(names([...scene.lights.filter((light) => light !== container), ...container.lights]));
	expect(other.animationGroups).toHaveLength(scene.animationGroups.length);
});

test("animation groups that are read together search the scene for their objects once", async () => {
	const scene = new Scene(new NullEngine());
	const target = new TransformNode("target", scene);
	const countSearches = async (count: number) => {
		// The scene is shared by both calls, so the second one adds 19 groups to the first.
		while (scene.animationGroups.length < count) {
			const animation = new Animation("turn", "rotation.y", 60, Animation.ANIMATIONTYPE_FLOAT);
			new AnimationGroup("turn", scene).addTargetedAnimation(animation, target);
		}
		// A new scene for each count keeps the searches of one call out of the other's total.
		const other = new Scene(new NullEngine());
		const search = vi.spyOn(other, "_searched", "get");
		expect(await load(await save(scene), other)).toEqual([]);
		expect(other.animationGroups).toHaveLength(count);
		return search.mock.calls.length;
	};
	const one = await countSearches(1);
	// Equal totals for 1 and 20 groups show that the searches don't grow with the number of
	// groups.
	expect(await countSearches(20)).toBe(one);
});
