import { GetReason, LoadFile, RegisterClass, TellProblem } from "korvale";
import { type Box, type CanvasContext, Control, type Size } from "./control.ts";

const loaded = Symbol("loaded");

interface Loaded {
	source: string;
	image: ImageBitmap | null;
	error: string | null;
	end: Promise<void>;
	version: number;
	rewrite: ((url: string) => string) | null;
}

/** An image from a file. */
export class Image extends Control {
	static override fields: typeof Control.fields = { source: "image", stretch: ["fill", "contain", "cover"] };

	/** A URL. */
	source: string;
	/** How an image of other proportions fills the control. */
	stretch: "fill" | "contain" | "cover" = "contain";
	[loaded]: Loaded = { source: "", image: null, error: null, end: Promise.resolve(), version: 0, rewrite: null };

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

	/** Counts the images that have loaded; asking for it loads what has changed. */
	override get version(): number {
		const own = this[loaded];
		if (own.source !== this.source) {
			own.source = this.source;
			own.end = this._load(this.source);
		}
		return own.version;
	}

	/** Why the image of the present source can't be shown, once that has been tried. */
	get loadingError(): string | null {
		return this[loaded].error;
	}

	/** Resolves when the image is there, or can't come. */
	whenLoaded(): Promise<void> {
		void this.version;
		return this[loaded].end;
	}

	private async _load(source: string): Promise<void> {
		const own = this[loaded];
		let image: ImageBitmap | null = null;
		let failure: string | null = null;
		if (source) {
			try {
				image = await createImageBitmap(new Blob([await LoadFile(this.urlRewriter?.(source) ?? source)]));
			} catch (error) {
				failure = GetReason(error);
				TellProblem("error", `The image "${source}" of "${this.name}" can't be shown: ${failure}`);
			}
		}
		if (own.source !== source) {
			image?.close(); // another one was asked for meanwhile
			return;
		}
		own.image?.close();
		own.image = image;
		own.error = failure;
		own.version++;
	}

	/** The file has changed. The former image shows until the new one is there. */
	reload(): void {
		this[loaded].source = "";
	}

	/** Of a contained image whose other side is smaller than the file's, a side is as long as what is shown. */
	protected override measure(_context: CanvasContext, room: Size): Size {
		const { width = 0, height = 0 } = this[loaded].image ?? {};
		const ratios = [this.width !== "auto" && room.width / width, this.height !== "auto" && room.height / height];
		const ratio = this.stretch === "contain" ? Math.min(1, ...ratios.filter((ratio) => ratio !== false)) : 1;
		return width > 0 && height > 0 ? { width: width * ratio, height: height * ratio } : { width, height };
	}

	protected override paint(context: CanvasContext, { left, top, width, height }: Box): void {
		const { image } = this[loaded];
		if (!image || width <= 0 || height <= 0) {
			return;
		}
		const ratios = [width / image.width, height / image.height] as const;
		const ratio = this.stretch === "cover" ? Math.max(...ratios) : Math.min(...ratios);
		const size = this.stretch === "fill" ? [width, height] : [image.width * ratio, image.height * ratio];
		context.beginPath();
		context.rect(left, top, width, height);
		context.clip();
		context.imageSmoothingQuality = "medium"; // by default, large icons shown small are jagged
		context.drawImage(image, left + (width - size[0]!) / 2, top + (height - size[1]!) / 2, size[0]!, size[1]!);
	}

	override dispose(): void {
		const own = this[loaded];
		own.source = this.source = "";
		own.image?.close();
		own.image = null;
		super.dispose();
	}
}

RegisterClass("KORVALE.GUI.Image", Image);
