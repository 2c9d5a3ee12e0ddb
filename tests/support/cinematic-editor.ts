/*
 * Drives the editor's cinematic tab as a user would, with files written straight into the
 * project's assets folder. A test gets its instance from `open`, which starts the application and
 * waits for the scene. Opening a file closes the previous cinematic first, so one such tab is
 * there at a time and the locators stay unambiguous. Pointer positions and the time cursor are
 * read in pixels, which equal frames only at scale 1.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { Locator } from "playwright-core";
import { openFixture } from "./application.ts";
import { AssetsBrowser } from "./assets-browser.ts";
import { Viewport } from "./viewport.ts";
import type { TestWindow } from "./window.ts";

/** The tab of a cinematic in the project of every kind, and what its user does in it. */
export class CinematicEditor {
	readonly tab: Locator;
	readonly browser: AssetsBrowser;

	private constructor(
		readonly editor: TestWindow,
		readonly viewport: Viewport,
	) {
		// A locator searches anew at each use, so it can be made before any cinematic is open.
		this.tab = editor.page.getByTestId("cinematic").filter({ visible: true });
		this.browser = new AssetsBrowser(editor);
	}

	static async open(): Promise<CinematicEditor> {
		const editor = await openFixture("every-kind");
		const viewport = await Viewport.of(editor);
		await editor.sees("Scene loaded and editor is ready.");
		// Done before the instance exists, so no caller can open a cinematic without it.
		await viewport.editor.evaluate((editor) => editor.setState({ enableExperimentalFeatures: true }));
		return new CinematicEditor(editor, viewport);
	}

	private tabButtons(name: string): Locator {
		return this.editor.page.locator(".flexlayout__tab_button").filter({ hasText: name });
	}

	showAssets = () => this.tabButtons("Assets Browser").click();
	showCinematic = () => this.tabButtons("Cinematic Editor").click();

	/** Opens a cinematic of these tracks in place of the one before. */
	async openCinematic(name: string, tracks: object[], more: object = {}): Promise<void> {
		// `more` is spread last, so it can also replace the frame rates or the name.
		const cinematic = { name, framesPerSecond: 60, outputFramesPerSecond: 60, tracks, ...more };
		await this.openFile(name, JSON.stringify(cinematic, null, "\t"));
		await this.tab.getByRole("row").first().waitFor();
	}

	async openFile(name: string, text: string): Promise<void> {
		await this.closeCinematic();
		// The text is written as it is, so a test can also pass one that is no valid cinematic.
		// The file must exist before the assets browser is asked for its cell.
		writeFileSync(join(this.editor.projectFolder, `assets/${name}.cinematic`), text);
		await this.showAssets();
		await this.browser.browse("assets");
		await this.browser.cell(`${name}.cinematic`).dblclick();
	}

	/** Edits that no file has are given up. */
	async closeCinematic(): Promise<void> {
		const button = this.tabButtons("Cinematic Editor");
		// With no tab open there is nothing to close, as before the first cinematic.
		if ((await button.count()) === 0) {
			return;
		}
		await button.click();
		await button.getByTitle("Close").click();
		const question = this.editor.page.getByRole("alertdialog").getByRole("button", { name: "Don't Save" });
		let isAnswered = false;
		// The question comes only for unsaved edits, so neither it nor the tab's end can be
		// awaited alone. Each round looks for both.
		while ((await button.count()) > 0) {
			if (!isAnswered && (await question.isVisible())) {
				await question.click();
				// The dialog may still be visible in the next round, and a second click would then
				// wait for a button that goes away.
				isAnswered = true;
			}
			await setTimeout(50);
		}
	}

	save = () =>
		this.editor.tells("Cinematic file saved.", () => this.editor.click(this.tab.getByRole("menuitem", { name: "File" }), "Save"));

	/** Pixels from frame 0, at scale 1 the frame itself. */
	async scrubTo(frame: number): Promise<void> {
		const { x, y } = (await this.tab.getByTestId("ruler").boundingBox())!;
		await this.editor.page.mouse.click(x + frame, y + 5);
	}

	/** The frame under the time cursor. */
	async time(): Promise<number> {
		const transform = await this.tab
			.getByTestId("cinematic-time")
			.first()
			.evaluate((element) => (element as HTMLElement).style.transform);
		// From `translateX(150px)` the slice leaves `150px)`, of which parseFloat takes 150.
		return Number.parseFloat(transform.slice("translateX(".length));
	}

	idOf(name: string): Promise<string> {
		// The function runs in the page and can't see this scope, so the name travels as an
		// argument. A name that no node has makes it throw.
		return this.viewport.editor.evaluate(({ layout: { preview } }, name) => preview.scene!.getNodeByName(name)!.id, name);
	}

	async positionOf(name: string): Promise<number> {
		// Only the first coordinate, x.
		return (await this.viewport.read(name, "position"))[0];
	}
}
