// With the system's own mouse, since the browser's driver neither drags nor pastes as it does.
import { isDeepStrictEqual } from "node:util";
import type { Locator } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { hasPrograms, TestDisplay } from "../packages/desktop-shell/src/testing/display.ts";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";

// Only runs where hasPrograms finds all three programs; elsewhere the block counts as skipped, not
// as failed.
describe.runIf(hasPrograms("Xvfb", "openbox", "xdotool"))("with a real mouse", () => {
	let display: TestDisplay;

	beforeAll(async () => {
		display = await TestDisplay.x11();
	});
	// The question mark matters when starting the display fails: this hook still runs then, with
	// nothing assigned.
	afterAll(() => display?.end());

	test("a hand that slips during a click changes nothing else", async () => {
		const editor = await openFixture("empty", { env: { ...display.env, KORVALE_HEADLESS: "0", KORVALE_CHROMIUM_FLAGS: "" } });
		const { page } = editor;
		const viewport = await Viewport.of(editor);
		for (const item of ["Point Light", "Sphere Mesh", "Box Mesh"]) {
			await editor.click("Add", item);
			await page.getByRole("treeitem", { name: `New ${item.replace(" Mesh", "")}`, selected: true }).waitFor();
		}
		// Moves the box, added last and so still selected, away from the other two. The later
		// press at 300, 0, 0 relies on it.
		await editor.type("Position x", "300");
		const row = (name: string) => page.getByRole("treeitem", { name, exact: true });

		// The window's frame and title are above and beside the page.
		const moved = await page.evaluateHandle(() => ({
			offset: new Promise<[number, number]>((resolve) =>
				addEventListener("pointermove", (event) => resolve([event.screenX - event.clientX, event.screenY - event.clientY]), { once: true }),
			),
		}));
		// The listener has to be there before the pointer moves. The promise sits inside an
		// object, as evaluateHandle would otherwise wait for it and this line would never be
		// reached. The second move differs from the first, so that one of them is a real movement
		// wherever the pointer was.
		display.xdotool("mousemove", "700", "400", "mousemove", "701", "401");
		const [left, top] = await moved.evaluate(({ offset }) => offset);
		// Takes page coordinates and adds the window's offset, as xdotool counts from the screen's
		// corner. The slip goes down one pixel at a time while the button is held; a slip of 0 is
		// a plain click.
		const press = ({ x, y }: { x: number; y: number }, button: number, slip: number) => {
			const step = ["mousemove_relative", "--", "0", "1"];
			const steps = Array.from({ length: slip }, () => step).flat();
			const place = [x + left, y + top].map((value) => String(Math.round(value)));
			display.xdotool("mousemove", ...place, "mousedown", String(button), ...steps, "mouseup", String(button));
		};
		/** All that a click changes, except the view. */
		const look = async () => ({
			nodes: await viewport.editor.evaluate(({ layout: { preview, inspector } }) => [
				...[...preview.scene!.meshes, ...preview.scene!.lights].map(
					(node) => `${node.name} ${node.parent?.name} ${node.getAbsolutePosition()}`,
				),
				(inspector.state.editedObject as { name?: string } | null)?.name,
			]),
			page: await page.evaluate(async () => {
				// The first callback still runs before a frame is painted, the second after it, so
				// that changes waiting for that frame are read too.
				await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
				const { activeElement } = document;
				return [
					`focus: ${activeElement?.tagName} ${activeElement?.ariaLabel}`,
					...[...document.querySelectorAll("[role=treeitem], [role=tab], [role=option], [role=menuitem]")].map(
						(item) => `${item.role} ${item.ariaLevel} ${item.textContent} ${item.ariaSelected}`,
					),
				];
			}),
		});
		// Reads until two looks in a row are equal. It has no limit of its own: only the test's
		// timeout ends it if something keeps changing.
		const settled = async () => {
			let last = await look();
			for (let now = await look(); !isDeepStrictEqual(now, last); now = await look()) {
				last = now;
			}
			return last;
		};
		/** Near the lower edge, so that a slip ends on what lies below. */
		const lowIn = async (target: Locator) => {
			// For a row at y 100 that is 20 high the press begins at 117; a slip of 4 ends at 121,
			// just past the edge at 120.
			const { x, y, width, height } = (await target.boundingBox())!;
			return { x: x + width / 2, y: y + height - 3 };
		};
		const things: [slips: number[], find: () => Promise<{ x: number; y: number }>][] = [
			[[4, 8], () => lowIn(row("New Sphere"))],
			[[4, 8], () => lowIn(page.getByRole("tab", { name: "Console" }))],
			[[4, 8], () => lowIn(page.getByRole("option", { name: "project.kvleditor" }))],
			[[4], () => lowIn(page.getByRole("button", { name: "New Point Light", exact: true }))],
			[[4], () => viewport.toPage([300, 0, 0])],
			[[4], () => lowIn(page.getByLabel("Position x", { exact: true }))],
			// So near the window's lower edge, the menu opens with an entry below the pointer.
			[[4, 8], () => lowIn(page.getByTestId("assets-browser"))],
			[[4], async () => viewport.toPage((await viewport.handle("xGizmo")).center)],
		];
		// Gives the reference click and the slipped one the same start, with no menu open and the
		// box selected, so that a difference can only come from the click.
		const begin = async () => {
			await editor.keys("Escape");
			await editor.click("Assets Browser", row("New Box"));
		};
		await viewport.editor.evaluate(({ layout: { preview } }) => preview.setActiveGizmo("position"));
		// The system pastes with the middle button.
		await editor.click(row("New Box"));
		// With a box copied, an unwanted paste shows up as one more mesh and row in what look
		// reads.
		await editor.keys("Control+C");
		for (const [slips, find] of things) {
			for (const button of [1, 2, 3]) {
				await begin();
				press(await find(), button, 0);
				const expected = await settled();
				for (const slip of slips) {
					// On a busy machine a slip can last so long that it is no click: then the hand tries again.
					const slipped = async () => {
						await begin();
						press(await find(), button, slip);
						return settled();
					};
					// Each try begins anew and finds its place again, so a failed try does not
					// spoil the next.
					await expect.poll(slipped).toEqual(expected);
				}
			}
		}
	});
});
