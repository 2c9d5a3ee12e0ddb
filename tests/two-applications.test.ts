/*
 * Lets two applications edit and save the same project folder at nearly the same time, then reads
 * the files to see what survived. Both change the heights of the same 500 meshes, where one may
 * win, and each renames an object of its own, where both names must stay. The first has to save
 * the copies before the second starts, as the second gets them from disk.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { Mesh } from "korvale";
import { expect, test } from "vitest";
import { openFixture, TestApplication } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

// Two users open one folder, as on a shared disk: each has their own application, browser and profile.

const copies = 500;

async function lift(window: TestWindow, height: number): Promise<void> {
	const { editor } = await Viewport.of(window);
	// The height is handed over as an argument because the function runs in the page and can't see
	// variables of the test.
	await editor.evaluate(({ layout: { preview } }, height) => {
		for (const mesh of preview.scene!.meshes.filter(({ name }) => name === "Copy")) {
			mesh.position.y = height;
		}
	}, height);
}

async function rename(window: TestWindow, from: string, to: string): Promise<void> {
	await window.select(from);
	await window.keys("F2");
	await window.page.keyboard.type(to);
	await window.keys("Enter");
}

test("two applications that save one scene at once leave it whole, with the work of both", async () => {
	const first = await openFixture("every-kind");
	await first.sees("Scene loaded and editor is ready.");
	const { editor } = await Viewport.of(first);
	await editor.evaluate(({ layout: { preview } }, copies) => {
		const twin = preview.scene!.getMeshById("twin") as Mesh;
		for (let index = 0; index < copies; index++) {
			twin.clone("Copy");
		}
	}, copies);
	await first.save();

	const other = new TestApplication();
	await other.start({ args: [first.projectFile] });
	const second = await other.editor(first.projectFile);
	await second.sees("Scene loaded and editor is ready.");

	const meshes = join(first.projectFolder, "assets/main.scene/meshes");
	// Parses every mesh file, so one that is cut off makes the test fail here.
	const readHeights = () => {
		const records = readdirSync(meshes).map((name) => JSON.parse(readFileSync(join(meshes, name), "utf8")).meshes[0]);
		return records.filter(({ name }) => name === "Copy").map(({ position }) => position[1]);
	};
	// Round 0 saves both at once with heights 1 and 2; round 1 starts the second save 300 ms
	// later, with heights 3 and 4.
	for (const [round, pause] of [0, 300].entries()) {
		await lift(first, round * 2 + 1);
		await lift(second, round * 2 + 2);
		await rename(first, round === 0 ? "Group" : `Group ${round - 1}`, `Group ${round}`);
		await rename(second, round === 0 ? "Sphere" : `Sphere ${round - 1}`, `Sphere ${round}`);
		await Promise.all([first.save(), setTimeout(pause).then(() => second.save())]);
		const heights = readHeights();
		// All copies are there and share one height: a mixture of both saves would give two.
		expect([heights.length, new Set(heights).size]).toEqual([copies, 1]);
		expect([round * 2 + 1, round * 2 + 2]).toContain(heights[0]);
		expect(readFileSync(join(meshes, "../nodes/group.json"), "utf8")).toContain(`"Group ${round}"`);
		expect(readFileSync(join(meshes, "sphere.json"), "utf8")).toContain(`"Sphere ${round}"`);
	}
	const told = await Promise.all(
		[first, second].map(({ page }) =>
			page
				.getByTestId("console")
				.getByText(/another program/)
				.count(),
		),
	);
	// At least one of the two must have noticed the other's save.
	expect(Math.max(...told)).toBeGreaterThan(0);
	// The games that are exported after a save read the folder, too.
	await expect.poll(() => readdirSync(join(meshes, "..")).filter((name) => name.startsWith(".")), { timeout: 20_000 }).toEqual([]);
});
