import type { Locator } from "playwright-core";
import type { TestWindow } from "./window.ts";

/** The files that a window's assets browser shows, and what its user does with them. */
export class AssetsBrowser {
	readonly panel: Locator;
	readonly grid: Locator;
	readonly tree: Locator;

	constructor(private readonly window: TestWindow) {
		this.panel = window.page.getByTestId("assets-browser");
		this.grid = this.panel.getByRole("listbox", { includeHidden: true });
		this.tree = window.page.getByTestId("assets-tree");
	}

	/** Also while a menu or a question lies above. */
	cell(name: string): Locator {
		return this.grid.getByRole("option", { name, exact: true, includeHidden: true });
	}

	folder(name: string): Locator {
		return this.tree.getByRole("treeitem", { name, exact: true });
	}

	async names(): Promise<string[]> {
		return this.grid.getByRole("option").evaluateAll((cells) => cells.map((cell) => cell.getAttribute("aria-label")!).sort());
	}

	async selected(): Promise<string[]> {
		return this.grid
			.getByRole("option", { selected: true, includeHidden: true })
			.evaluateAll((cells) => cells.map((cell) => cell.getAttribute("aria-label")!).sort());
	}

	/** From the project's folder, by double clicks. */
	async browse(...folders: string[]): Promise<void> {
		await this.panel.getByRole("button", { name: "Project", exact: true }).click();
		for (const folder of folders) {
			await this.cell(folder).dblclick();
		}
		await this.panel
			.getByLabel("breadcrumb")
			.getByText(folders.at(-1) ?? "Project", { exact: true })
			.waitFor();
	}

	/** Takes an item of the folder's own menu. */
	async choose(...items: string[]): Promise<void> {
		const box = (await this.grid.boundingBox())!;
		await this.window.page.mouse.click(box.x + box.width - 16, box.y + 4, { button: "right" });
		for (const item of items) {
			await this.window.page.getByRole("menu").getByText(item, { exact: true }).click();
		}
	}

	async rename(name: string, text: string): Promise<void> {
		await this.cell(name).click();
		await this.window.keys("F2");
		await this.grid.getByLabel("Name", { exact: true }).fill(text);
		await this.window.keys("Enter");
	}

	/** Files of the system's file manager fall on the grid. */
	async dropFiles(...files: string[]): Promise<void> {
		const box = (await this.grid.boundingBox())!;
		await this.window.dropFiles({ x: box.x + box.width - 16, y: box.y + 4 }, ...files);
	}
}
