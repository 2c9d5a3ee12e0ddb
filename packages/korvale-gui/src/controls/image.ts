import { LoadFile, RegisterClass } from "korvale";
import { type Box, type Brush, Control, type Size } from "./control.ts";

const loaded = Symbol("loaded");

/** A picture from a file. */
export class Image extends Control {
	static override fields = ["source", "stretch"];

	/** An address. */
	source: string;
	/** How a picture of other proportions fills its place. */
	stretch: "fill" | "contain" | "cover" = "contain";
	[loaded]: { source: string; picture: ImageBitmap | null; version: number; rewrite: ((url: string) => string) | null } = {
		source: "",
		picture: null,
		version: 0,
		rewrite: null,
	};

	constructor(name = "", source = "") {
		super(name);
		this.source = source;
	}

	override getClassName(): string {
		return "Image";
	}

	/** Leads the source to where the file really is, whenever it is loaded. The source itself stays as it is. */
	get urlRewriter(): ((url: string) => string) | null {
		return this[loaded].rewrite;
	}

	set urlRewriter(rewrite: ((url: string) => string) | null) {
		this[loaded].rewrite = rewrite;
	}

	/** Counts the pictures that have arrived; asking for it loads what has changed. */
	override get version(): number {
		const own = this[loaded];
		if (own.source !== this.source) {
			own.source = this.source;
			void this.load(this.source);
		}
		return own.version;
	}

	private async load(source: string): Promise<void> {
		const own = this[loaded];
		let picture: ImageBitmap | null = null;
		if (source) {
			try {
				picture = await createImageBitmap(new Blob([await LoadFile(own.rewrite?.(source) ?? source)]));
			} catch (error) {
				console.error(`The picture "${source}" of "${this.name}" can't be shown: ${error instanceof Error ? error.message : error}`);
			}
		}
		if (own.source !== source) {
			picture?.close(); // another one was asked for meanwhile
			return;
		}
		own.picture?.close();
		own.picture = picture;
		own.version++;
	}

	protected override measure(): Size {
		const { width = 0, height = 0 } = this[loaded].picture ?? {};
		return { width, height };
	}

	protected override paint(brush: Brush, { left, top, width, height }: Box): void {
		const { picture } = this[loaded];
		if (!picture || width <= 0 || height <= 0) {
			return;
		}
		const ratios = [width / picture.width, height / picture.height] as const;
		const ratio = this.stretch === "cover" ? Math.max(...ratios) : Math.min(...ratios);
		const size = this.stretch === "fill" ? [width, height] : [picture.width * ratio, picture.height * ratio];
		brush.beginPath();
		brush.rect(left, top, width, height);
		brush.clip();
		brush.drawImage(picture, left + (width - size[0]!) / 2, top + (height - size[1]!) / 2, size[0]!, size[1]!);
	}

	override dispose(): void {
		const own = this[loaded];
		own.source = this.source = "";
		own.picture?.close();
		own.picture = null;
	}
}

RegisterClass("KORVALE.GUI.Image", Image);
