import { NullEngine, Observable, type PlainRecord, Scene } from "korvale";
import { AdvancedDynamicTexture, type Container, type Control, Image } from "korvale-gui";
import { followMoves } from "../../../project/moves/follow.ts";
import type { AssetFileOptions } from "../../asset-file/asset-file.ts";
import { jsonFile } from "../../asset-file/formats.ts";
import { imageUrlRewriter, installProjectImages } from "./image.ts";

/** The maximum width and height of a canvas. */
const maxImageSize = 16_384;

/**
 * The menu that the window edits, and the selection. It belongs to a scene that is never drawn: the view paints the controls
 * itself. Call `repaint` after changing a value; undo steps are noticed automatically.
 */
export class Design {
	readonly gui = AdvancedDynamicTexture.CreateFullscreenUI("", true, new Scene(new NullEngine()));
	/** Told when something must be painted anew. */
	readonly onRepaint = new Observable<void>();
	/** Told when other controls are selected, or the menu has others. */
	readonly onChanged = new Observable<void>();
	/** In the order in which they were selected. */
	selected: readonly Control[] = [];
	/** Everything in the file except for the controls: the menu's name and id. */
	record: PlainRecord = {};

	constructor() {
		installProjectImages();
	}

	get root(): Container {
		return this.gui.root;
	}

	/** The selected controls without those inside another selected one. The root control is the menu itself, which can't be moved. */
	get movable(): Control[] {
		const selected = new Set(this.selected);
		return this.selected.filter((control) => control.parent && !listParents(control).some((parent) => selected.has(parent)));
	}

	select(controls: readonly Control[]): void {
		this.selected = controls;
		this.onChanged.notify();
	}

	toggle(control: Control): void {
		const others = this.selected.filter((other) => other !== control);
		this.select(others.length < this.selected.length ? others : [...others, control]);
	}

	repaint(): void {
		this.onRepaint.notify();
	}

	/** Controls that an undo has taken out of the menu can't be selected any more. */
	refresh(): void {
		this.selected = this.selected.filter((control) => control === this.root || listParents(control).includes(this.root));
		this.onChanged.notify();
		this.repaint();
	}

	listImages(): Image[] {
		return [...this.root.walk()].filter((control) => control instanceof Image);
	}

	/** Another program may have changed their files. The former ones show until they are there. */
	reloadImages(): void {
		for (const image of this.listImages()) {
			image.reload();
		}
		this.repaint();
	}

	getFileOptions(path: string): AssetFileOptions<PlainRecord> {
		return {
			path,
			format: jsonFile(4),
			savedNotice: "GUI saved",
			broadcast: "gui",
			show: (record) => this._show(record),
			collect: () => ({ ...this.record, guiType: "fullscreen", content: this.gui.serializeContent() }),
			complete: async (record) => {
				const base64String = await this._renderImage();
				return base64String ? { ...record, base64String } : record;
			},
			followMoves: (moves) => {
				followMoves([this.root], moves);
				this.refresh();
			},
		};
	}

	private _show({ base64String: _, ...record }: PlainRecord): void {
		if (record["guiType"] !== "fullscreen") {
			const found = record["guiType"] === undefined ? "It has none" : `This one is "${record["guiType"]}"`;
			throw new Error(`Only menus of the type "fullscreen" can be edited. ${found}.`);
		}
		if (!record["content"] || typeof record["content"] !== "object") {
			throw new Error("Its controls are missing.");
		}
		this.gui.parseContent(record["content"], imageUrlRewriter);
		this.record = record;
		this.selected = [];
		this.refresh();
	}

	/** For the assets browser: the menu at its original size, whatever the view shows. */
	private async _renderImage(): Promise<string | null> {
		await Promise.all(this.listImages().map((image) => image.whenLoaded()));
		const { designSize } = this.gui;
		if (Math.max(designSize.width, designSize.height) > maxImageSize) {
			return null;
		}
		this.gui.setSize(designSize);
		this.gui._paint();
		return this.gui.toDataUrl();
	}
}

export function listParents(control: Control): Container[] {
	const parents: Container[] = [];
	for (let parent = control.parent; parent; parent = parent.parent) {
		parents.push(parent);
	}
	return parents;
}
