import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { Locator, Page } from "playwright-core";
import type { TestApplication } from "./application.ts";

const screenshots = fileURLToPath(new URL("../results", import.meta.url));

/** A visible text, a position in the window, or any locator of `editor.page`. */
export type Target = string | Locator | { x: number; y: number };

export interface PointerOptions {
	button?: "left" | "right";
	modifiers?: ("Alt" | "Control" | "Meta" | "Shift")[];
}

/** What a user presses and calls by its name. Of several with one name the first in the page is meant. */
const namedRoles = [
	"button",
	"menuitem",
	"menuitemcheckbox",
	"tab",
	"treeitem",
	"row",
	"option",
	"radio",
	"switch",
	"checkbox",
	"link",
] as const;

/** One window of the application, and what its user does in it. `page` is there for everything else. */
export class TestWindow {
	/** Of the project that was opened with `openFixture`. */
	projectFile = "";

	constructor(
		readonly application: TestApplication,
		readonly page: Page,
	) {}

	get projectFolder(): string {
		return dirname(this.projectFile);
	}

	/** "normal", "minimized", "maximized" or "fullscreen". */
	async state(): Promise<string | undefined> {
		const session = await this.page.context().newCDPSession(this.page);
		const { bounds } = await session.send("Browser.getWindowForTarget");
		await session.detach();
		return bounds.windowState;
	}

	/** The content of a file of the project, as it lies on the disk. */
	readJson<T = Record<string, unknown>>(path: string): T {
		return JSON.parse(readFileSync(join(this.projectFolder, path), "utf8"));
	}

	/** What the user means by a name: something to press of that name, else the text itself. */
	find(target: string | Locator): Locator {
		if (typeof target !== "string") {
			return target.first();
		}
		const [first, ...others] = namedRoles.map((role) => this.page.getByRole(role, { name: target, exact: true }));
		const named = others.reduce((all, next) => all.or(next), first!);
		return named
			.or(this.page.getByText(target, { exact: true }))
			.filter({ visible: true })
			.first();
	}

	private async pointOf(target: Target): Promise<{ x: number; y: number }> {
		if (typeof target === "object" && "x" in target) {
			return target;
		}
		const place = this.find(target);
		await place.scrollIntoViewIfNeeded();
		const box = await place.boundingBox();
		if (!box) {
			throw new Error(`"${target}" has no place in the window.`);
		}
		return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
	}

	/** Several targets are clicked in turn: `click("Edit", "Project...")`. */
	async click(...targets: Target[]): Promise<void> {
		for (const target of targets) {
			await this.press(target);
		}
	}

	async press(target: Target, options: PointerOptions & { clickCount?: number } = {}): Promise<void> {
		if (typeof target === "object" && "x" in target) {
			await this.page.mouse.click(target.x, target.y, { button: options.button, clickCount: options.clickCount });
			return;
		}
		await this.find(target).click(options);
	}

	doubleClick(target: Target): Promise<void> {
		return this.press(target, { clickCount: 2 });
	}

	/** Opens the context menu of the target and takes an item, with submenus on the way. */
	async choose(target: Target, ...items: string[]): Promise<void> {
		await this.press(target, { button: "right" });
		await this.click(...items);
	}

	/** Selects rows of the scene graph: the first alone, the others added to it. */
	async select(...names: string[]): Promise<void> {
		for (const [index, name] of names.entries()) {
			await this.press(
				this.page.getByTestId("graph").getByRole("treeitem", { name, exact: true }),
				index > 0 ? { modifiers: ["Control"] } : {},
			);
		}
	}

	/** Presses the left button on one target, moves in small steps and lets go over the other. */
	async drag(from: Target, to: Target, { steps = 10 } = {}): Promise<void> {
		const start = await this.pointOf(from);
		const end = await this.pointOf(to);
		const { mouse } = this.page;
		await mouse.move(start.x, start.y);
		await mouse.down();
		await mouse.move(end.x, end.y, { steps });
		await mouse.up();
	}

	/** Lets something fall that is dragged from elsewhere in the window: files ("assets") by their paths, rows ("graph/node") by their ids. */
	async drop(target: string | Locator, type: "assets" | "graph/node", ...dropped: string[]): Promise<void> {
		const dataTransfer = await this.page.evaluateHandle(
			([type, text]) => {
				const transfer = new DataTransfer();
				transfer.setData(type!, text!);
				return transfer;
			},
			[type, JSON.stringify(dropped)],
		);
		await this.find(target).dispatchEvent("drop", { dataTransfer });
	}

	/** Files of the system's file manager are dropped at a position. */
	async dropFiles(target: Target, ...files: string[]): Promise<void> {
		const place = await this.pointOf(target);
		const session = await this.page.context().newCDPSession(this.page);
		for (const type of ["dragEnter", "dragOver", "drop"] as const) {
			await session.send("Input.dispatchDragEvent", { type, ...place, data: { items: [], files, dragOperationsMask: 1 } });
		}
		await session.detach();
	}

	/** Text into the field that has this label or placeholder, in place of what it holds. */
	async type(field: string | Locator, text: string): Promise<void> {
		const input = typeof field === "string" ? this.page.getByLabel(field).or(this.page.getByPlaceholder(field)).first() : field;
		await input.fill(text);
		await input.press("Enter");
	}

	/** "Control+Z", "Delete", ... */
	async keys(...keys: string[]): Promise<void> {
		for (const key of keys) {
			await this.page.keyboard.press(key);
		}
	}

	/** Waits until this text shows, or stands on the console, which may lie behind another tab. */
	async sees(text: string | RegExp): Promise<void> {
		const shown = this.page.getByText(text).filter({ visible: true });
		await shown.or(this.page.getByTestId("console").getByText(text)).first().waitFor({ state: "attached" });
	}

	/**
	 * Does something, and waits for the notice that it brings. An earlier one of the same text may still be there, and on a busy
	 * machine this one may have gone before anybody looks.
	 */
	async tells(text: string | RegExp, act: () => Promise<unknown>): Promise<void> {
		const broadcast = await this.page.evaluateHandle((text) => {
			const isMeant = (told: string) => (typeof text === "string" ? told === text : text.test(told));
			const known = new Map<Element, string>();
			/** Whether a notice says it that did not when it was looked at last. */
			const look = () => {
				const notices = [...document.querySelectorAll("[data-sonner-toast]")];
				const changed = notices.filter((notice) => known.get(notice) !== notice.textContent);
				for (const notice of changed) {
					known.set(notice, notice.textContent);
				}
				const parts = changed.flatMap((notice) => [...notice.querySelectorAll("[data-title], [data-description]")]);
				return parts.some((part) => isMeant(part.textContent));
			};
			look();
			const isTold = new Promise<boolean>((resolve) => {
				const observer = new MutationObserver(() => {
					if (look()) {
						observer.disconnect();
						resolve(true);
					}
				});
				observer.observe(document.body, { childList: true, characterData: true, subtree: true });
			});
			return { isTold };
		}, text);
		await act();
		const isTold = await Promise.race([broadcast.evaluate(({ isTold }) => isTold), setTimeout(60_000, false, { ref: false })]);
		if (!isTold) {
			throw new Error(`No notice told: ${text}`);
		}
	}

	/** Does something, and waits until as many elements have stood there at once, however soon that was over. */
	async passes(selector: string, act: () => Promise<unknown>, count = 1): Promise<void> {
		const moment = await this.page.evaluateHandle(
			([selector, count]) => ({
				hasCome: new Promise<boolean>((resolve) => {
					const observer = new MutationObserver(() => {
						if (document.querySelectorAll(selector).length >= count) {
							observer.disconnect();
							resolve(true);
						}
					});
					observer.observe(document.body, { childList: true, attributes: true, subtree: true });
				}),
			}),
			[selector, count] as const,
		);
		await act();
		const hasCome = await Promise.race([moment.evaluate(({ hasCome }) => hasCome), setTimeout(60_000, false, { ref: false })]);
		if (!hasCome) {
			throw new Error(`There were never ${count} of ${selector}`);
		}
	}

	/** Saves by the key what the window shows, and waits for the notice of success. */
	save(success = "Project saved"): Promise<void> {
		return this.tells(success, () => this.keys("Control+S"));
	}

	/** Saves, and waits until the game's copy of the scene has followed: that ends whatever is only being previewed. */
	async saveWithGame(): Promise<void> {
		const folder = join(this.projectFolder, "public/scene");
		const listCopies = () => (existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(".korvale")) : []);
		for (const name of listCopies()) {
			rmSync(join(folder, name));
		}
		await this.save();
		while (listCopies().length === 0) {
			await setTimeout(50);
		}
	}

	/** Ends the application and opens the same project in a new one. Everything that was not saved is gone. */
	async reopen(): Promise<TestWindow> {
		const { application, projectFile } = this;
		await application.stop();
		await application.start({ args: [projectFile] });
		return application.editor(projectFile);
	}

	/** Closes the window by its button. An editor window asks first; `confirm` is the user's answer. */
	async close({ confirm = true } = {}): Promise<void> {
		const asked = this.page.url().includes("/editor.html") ? this.application.dialogs.answerNext(confirm) : undefined;
		await this.click("Close");
		await asked;
	}

	/** Into tests/results. Answers the screenshot's path. */
	async screenshot(name: string): Promise<string> {
		mkdirSync(screenshots, { recursive: true });
		const path = join(screenshots, `${name}.png`);
		await this.page.screenshot({ path });
		return path;
	}
}
