/*
 * Drives the real editor through one long pass over a scene whose folder is filled with generated
 * animation group files before the application starts. The steps run in sequence on the same list,
 * so each one relies on the names, order and search text left by the one before. Results are
 * checked in three places: the list rows, the box's rotation in the viewport, and the JSON files
 * on disk after a save.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { TestApplication } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

/**
 * Kept outside the test so that the failure hook can take a screenshot of the same window.
 */
let editor: TestWindow;

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
	}
});

test("among 500 animation groups some are played, renamed, reordered, merged, left out, removed and found again", {
	timeout: 180_000,
}, async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	const folder = join(dirname(projectFile), "assets/main.scene/animationGroups");
	const walk = JSON.parse(readFileSync(join(folder, "Walk_run_1041.json"), "utf8"));
	// The last two numbers, 499 and 500, share the name "Pace". Their files stay apart because the
	// unique id is part of the file name: Pace_20499.json and Pace_20500.json.
	for (let number = 3; number <= 500; number++) {
		const name = number > 498 ? "Pace" : `Step ${number}`;
		const group = { ...walk, name, id: `step-${number}`, uniqueId: 20_000 + number };
		writeFileSync(join(folder, `${name}_${group.uniqueId}.json`), JSON.stringify(group));
	}
	await application.start({ args: [projectFile] });
	editor = await application.editor(projectFile);
	const viewport = await Viewport.of(editor);
	await editor.sees("Orbit");
	await editor.select("Scene");

	const list = editor.page.getByRole("listbox", { name: "Animation Groups" });
	// Exact matching keeps "Pace" from also finding "Pace of a horse" or "Paces" later on.
	const row = (name: string) => list.getByRole("option", { name, exact: true });
	const search = editor.page.getByLabel("Search animation groups");
	// Reads the folder afresh on each call, so it shows an edit only once that edit has been
	// saved.
	const readGroups = () => readdirSync(folder).map((file) => JSON.parse(readFileSync(join(folder, file), "utf8")));
	await expect.poll(() => list.getByRole("option").count()).toBe(500);

	// Both move the box; a save puts it back.
	await search.fill("pace");
	await expect.poll(() => list.getByRole("option").count()).toBe(2);
	await row("Pace").first().click();
	await row("Pace")
		.last()
		.click({ modifiers: ["Control"] });
	const before = await viewport.read("Box", "rotation");
	await editor.click("Play selected groups");
	await expect.poll(() => list.getByRole("button", { name: "Stop" }).count()).toBe(2);
	await expect.poll(async () => (await viewport.read("Box", "rotation"))[1]).not.toBe(before[1]);
	await editor.screenshot("animation groups");
	await editor.save();
	// Read once without polling, so the pose must already be back when the save resolves.
	expect(await viewport.read("Box", "rotation")).toEqual(before);
	await expect.poll(() => list.getByRole("button", { name: "Play" }).count()).toBe(2);

	await row("Pace").first().dblclick();
	await editor.page.keyboard.type("Pace of a horse");
	await editor.keys("Enter");
	await row("Pace of a horse").waitFor();
	// Scrolling comes before measuring, since it could shift the row whose coordinates become the
	// drop point.
	await row("Pace").scrollIntoViewIfNeeded();
	const first = (await row("Pace of a horse").boundingBox())!;
	// The drop point is the top edge of the first row, which puts "Pace" ahead of it.
	await editor.drag(row("Pace"), { x: first.x + first.width / 2, y: first.y });
	await expect
		.poll(() => list.getByRole("option").evaluateAll((all) => all.map((one) => one.textContent)))
		.toEqual(["Pace", "Pace of a horse"]);

	await row("Pace of a horse").click();
	await row("Pace").click({ modifiers: ["Shift"] });
	await editor.choose(row("Pace"), "Merge...");
	await editor.page.getByRole("alertdialog").getByRole("textbox").fill("Paces");
	await editor.click("Continue");
	await row("Paces").waitFor();
	await editor.choose(row("Paces"), "Do not serialize");
	await expect.poll(() => row("Paces").getAttribute("class")).toContain("line-through");
	await editor.save();
	const merged = readGroups().find(({ name }) => name === "Paces");
	expect(merged).toMatchObject({ doNotSerialize: true });
	// Both sources are copies of the same walk data, so four means two from each.
	expect(merged.targetedAnimations).toHaveLength(4);

	await row("Pace").click();
	await row("Pace of a horse").click({ modifiers: ["Control"] });
	await editor.choose(row("Pace"), "Remove");
	await expect.poll(() => list.getByRole("option").count()).toBe(1);
	await editor.keys("Control+Z");
	await expect.poll(() => list.getByRole("option").count()).toBe(501);

	// A range takes nothing that the search hides in between.
	await search.fill("0");
	// Counted before the deletion, because the final check needs it.
	const found = await list.getByRole("option").count();
	await list.getByRole("option").first().click();
	await list
		.getByRole("option")
		.last()
		.click({ modifiers: ["Shift"] });
	await editor.keys("Delete");
	await expect.poll(() => list.getByRole("option").count()).toBe(0);
	await search.fill("");
	// 501 is the initial 500 plus "Paces", as merging keeps its sources. Had the range from "Step
	// 10" to "Step 20" also taken the hidden "Step 11", fewer would remain.
	await expect.poll(() => list.getByRole("option").count()).toBe(501 - found);
});
