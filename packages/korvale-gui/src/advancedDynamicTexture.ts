import { BaseTexture, DynamicTexture, Layer, type PlainRecord, type Scene } from "korvale";
import { Button } from "./controls/button.ts";
import { Container } from "./controls/container.ts";
import { Control, type Size } from "./controls/control.ts";
import { Image } from "./controls/image.ts";

const inner = Symbol("inner");

function createRoot(): Container {
	return Object.assign(new Container("root"), { width: "100%", height: "100%" });
}

interface Inner {
	layer: Layer;
	/** Null: the view's own size, whatever it is at the moment. */
	fixedSize: Size | null;
	/** The values that were drawn last. */
	drawn: unknown[];
	/** What the file says beside the controls and this version doesn't know: a later one wrote it. */
	unread: PlainRecord;
	stop(): void;
}

/** A texture that holds a user interface and lies over the whole view. */
export class AdvancedDynamicTexture extends DynamicTexture {
	/** Says how files describe this texture. */
	guiType = "fullscreen";
	_isFullscreen = true;
	root = createRoot();
	/** The size for which the interface was laid out. Only kept: the view decides about the real one. */
	designSize: Size = { width: 1920, height: 1080 };

	[inner]: Inner;

	private constructor(name: string, foreground: boolean, scene: Scene) {
		super(name, scene, { width: 1, height: 1 });
		const layer = new Layer(`${name} layer`, scene);
		layer.texture = this;
		layer.isBackground = !foreground;
		const beforeRender = scene.onBeforeRenderObservable.add(() => this._paint());
		layer.answerTap = (x, y) => this._answerTap(x, y);
		// Until a web font has come, texts are drawn with another one.
		const fonts = globalThis.document?.fonts;
		const drawAnew = () => {
			this[inner].drawn = [];
		};
		fonts?.addEventListener("loadingdone", drawAnew);
		this[inner] = {
			layer,
			fixedSize: null,
			drawn: [],
			unread: {},
			stop() {
				scene.onBeforeRenderObservable.remove(beforeRender);
				fonts?.removeEventListener("loadingdone", drawAnew);
			},
		};
	}

	static CreateFullscreenUI(name: string, foreground: boolean, scene: Scene): AdvancedDynamicTexture {
		return new AdvancedDynamicTexture(name, foreground, scene);
	}

	override getClassName(): string {
		return "AdvancedDynamicTexture";
	}

	/** Shows the texture. */
	get layer(): Layer {
		return this[inner].layer;
	}

	// ── Drawing ──

	/** Draws for a view of this size from now on; null follows the view. */
	setSize(size: Size | null): void {
		this[inner].fixedSize = size;
	}

	/** Draws anew when a value or the size of the view has changed. Sizes are CSS pixels, whatever the screen's pixel ratio. */
	_paint(): void {
		const own = this[inner];
		const context = this.getContext();
		const engine = this.getEngine();
		// Other views show the same interface, scaled. Painted for each size in turn, it would change with every view.
		if (!own.layer.isEnabled || !context || !engine?.isInMainView) {
			return;
		}
		const fineness = own.fixedSize ? 1 : (engine.interfaceScale ?? 1 / engine.hardwareScalingLevel);
		const { width, height } = own.fixedSize ?? { width: engine.getRenderWidth(), height: engine.getRenderHeight() };
		const wanted: unknown[] = [width, height, fineness];
		this.root.listShown(wanted);
		if (wanted.length === own.drawn.length && wanted.every((value, index) => Object.is(value, own.drawn[index]))) {
			return;
		}
		own.drawn = wanted;
		this.scaleTo(width, height);
		context.scale(fineness, fineness);
		this.root.draw(context, { left: 0, top: 0, width: width / fineness, height: height / fineness });
		this.update();
	}

	/** Only buttons keep a tap from the scene. Panels with buttons keep it from those behind them. */
	private _answerTap(x: number, y: number): "taken" | "covered" | null {
		const control = this.root.findAt(x, y, ({ answersClicks, coversButtons }) => answersClicks || coversButtons);
		if (control instanceof Button) {
			control.onClickObservable.notify(control);
			return "taken";
		}
		return control && "covered";
	}

	// ── Files ──

	serializeContent(): PlainRecord {
		return { root: this.root.serialize(), ...this.designSize, ...this[inner].unread };
	}

	/** Replaces the controls by new ones; the old ones stay when the record can't be read. */
	parseContent(content: PlainRecord, rewriteUrl?: (url: string) => string): void {
		const { root: record, width, height, ...unread } = content ?? {};
		const root = record ? Control.Parse(record) : createRoot();
		if (!(root instanceof Container)) {
			throw new Error("the outermost control can't hold others");
		}
		for (const control of rewriteUrl ? root.walk() : []) {
			if (control instanceof Image) {
				control.urlRewriter = rewriteUrl ?? null;
			}
		}
		this.root.dispose();
		this.root = root;
		this.designSize = { width: width ?? this.designSize.width, height: height ?? this.designSize.height };
		this[inner].unread = unread;
	}

	/** Its controls say what to draw. */
	override serialize(): PlainRecord {
		return { ...BaseTexture.prototype.serialize.call(this), guiType: this.guiType };
	}

	override clone(): null {
		return null;
	}

	override dispose(): void {
		if (this.isDisposed) {
			return;
		}
		this[inner].stop();
		this.layer.dispose();
		this.root.dispose();
		super.dispose();
	}
}
