/*
 * Makes random edits in an empty scene and records it as text after each one that changed
 * something. It then undoes and redoes them all and compares the scene with the recorded states at
 * every step. The seed is fixed, so the choices come from the same series of numbers in each run.
 * One list holds the states and another the kinds of edits between them; they must stay in step,
 * because an index into one is used for the other.
 */
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("empty");
	viewport = await Viewport.of(editor);
});

/** The same numbers each time for a seed. */
function createRandom(seed: number) {
	let state = seed;
	return <T>(list: readonly T[]): T => {
		// With seed 6 the first state is (6 * 1103515245 + 12345) % 2147483648 = 178652871.
		// Divided by the modulus that is about 0.083, and times the six kinds of edits about 0.5,
		// so the index is 0, "rename". The state stays below the modulus, so the index stays
		// within a list that isn't empty.
		state = (state * 1103515245 + 12345) % 2147483648;
		return list[Math.floor((state / 2147483648) * list.length)]!;
	};
}

/** All that a user could see or save, in its order, as text. */
const describeScene = () =>
	viewport.editor.evaluate(({ layout: { preview } }) => {
		const { meshes, transformNodes, lights, cameras, skeletons, animationGroups } = preview.scene!;
		// The lights in the clustered container are read from there and added to the scene's own,
		// so that edits to them show in the text as well.
		const held = preview.clusteredLightContainer!.lights;
		return JSON.stringify({
			roots: preview.scene!.rootNodes.map(({ id }) => id),
			nodes: [...meshes, ...transformNodes, ...lights, ...cameras, ...held]
				.filter((node) => node !== preview.camera)
				.map((node) => ({ ...node.serialize(), children: node.getChildren().map(({ id }) => id) })),
			shadows: lights.map((light) =>
				light
					.getShadowGenerator()
					?.getShadowMap()
					?.renderList?.map(({ id }) => id),
			),
			skeletons: skeletons.map(({ id }) => id),
			animations: animationGroups.map((group) => group.serialize()),
		});
	});

test("fifty edits at random, fifty undos and fifty redos pass through the same states", { timeout: 600_000 }, async () => {
	const { page } = editor;
	const items = ["Box Mesh", "Transform Node", "Sphere Mesh", "Transform Node", "Plane Mesh", "Free Camera", "Box Mesh"];
	for (const [index, item] of items.entries()) {
		await editor.click("Add", item);
		// Two rows, the scene and the light container, are there from the start: after the first
		// item the count is 0 + 3. Waiting for each row keeps the items in a fixed order.
		await expect.poll(() => page.getByTestId("graph").getByRole("treeitem").count()).toBe(index + 3);
	}
	const pick = createRandom(6);
	const tree = page.getByTestId("graph").getByRole("tree");
	const press = async (key: string, steps: () => Promise<void>) => {
		await page.keyboard.down(key);
		await steps();
		await page.keyboard.up(key);
	};
	/** The rows in view that stand for something the user made. */
	const nodes = async () => {
		// Scrolled to the top, the tree offers the same rows for an index whatever the last edit
		// scrolled to.
		await tree.evaluate((element) => element.scrollTo(0, 0));
		return page
			.getByTestId("graph")
			.getByRole("treeitem")
			.filter({ hasNotText: /^(Scene|Clustered Light Container)$/ })
			.all();
	};
	let count = 0;
	const edits: Record<string, () => Promise<void>> = {
		rename: async () => {
			await editor.keys("F2");
			// The counter is shared with "place", so a name or position isn't given twice and each
			// such edit is a real change.
			await page.keyboard.type(`Name ${++count}`);
			await editor.keys("Enter");
		},
		place: async () => {
			const field = page.getByTestId("inspector").getByLabel("Position y", { exact: true });
			// Some nodes have no such field. Nothing changes then, and the attempt isn't recorded.
			if ((await field.count()) > 0) {
				await editor.type(field, String(++count));
			}
		},
		"copy and paste": () => editor.keys("Control+c", "Control+v"),
		delete: () => editor.keys("Delete"),
	};
	const drag = async (from: number, to: number) => {
		const rows = await nodes();
		// The rows are read anew, and the remainder keeps the index in range if there are fewer
		// now: 6 among five rows becomes 1.
		await editor.drag(rows[from % rows.length]!, rows[to % rows.length]!);
	};

	// The state before the first edit comes first, so done[i] leads from states[i] to states[i +
	// 1], and there is one state more than edits.
	const states = [await describeScene()];
	const done: string[] = [];
	// Attempts without effect don't count towards the fifty. The limit of 200 ends a run that gets
	// nowhere, and the length check after the loop then fails.
	for (let attempt = 0; attempt < 200 && done.length < 50; attempt++) {
		const rows = await nodes();
		const kind = pick([...Object.keys(edits), "drag", "drag and keep place"]);
		const [from, to] = [pick([...rows.keys()]), pick([...rows.keys()])];
		// Enough must be left to edit.
		if (kind === "delete" && rows.length < 7) {
			continue;
		}
		await rows[from]!.click();
		if (kind === "drag") {
			await drag(from, to);
		} else if (kind === "drag and keep place") {
			await press("Shift", () => drag(from, to));
		} else {
			await edits[kind]!();
		}
		await viewport.drawn(1);
		const state = await describeScene();
		// What changed nothing, such as a drop on the present parent, is no step to undo.
		if (state !== states.at(-1)) {
			states.push(state);
			done.push(kind);
		}
	}
	expect(done).toHaveLength(50);
	await page.getByRole("treeitem", { name: "Scene", exact: true }).click();
	// Undoing done[49] has to give states[49], and so on down to states[0], the scene before the
	// edits.
	for (let index = 49; index >= 0; index--) {
		await editor.keys("Control+z");
		expect(JSON.parse(await describeScene()), `undo of ${done[index]}, step ${index}`).toEqual(JSON.parse(states[index]!));
	}
	// Redoing runs the other way: the first redo repeats done[0] and has to give states[1].
	for (let index = 1; index <= 50; index++) {
		await editor.keys("Control+y");
		expect(JSON.parse(await describeScene()), `redo of ${done[index - 1]}, step ${index}`).toEqual(JSON.parse(states[index]!));
	}
});
