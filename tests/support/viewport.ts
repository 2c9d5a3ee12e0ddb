import type { AbstractMesh } from "korvale";
import type { JSHandle } from "playwright-core";
import sharp from "sharp";
import type { Editor } from "../../src/editor/main.tsx";
import type { TestWindow } from "./window.ts";

/** For a screenshot: the view without the toolbar that lies over it. */
export const withoutToolbar = { style: "[data-testid=preview-toolbar] { opacity: 0; }" };

export type Point = [x: number, y: number, z: number];

/** Where things of the edited scene stand on the screen, and what they are to the last digit. Everything else a user sees. */
export class Viewport {
	private constructor(
		private readonly window: TestWindow,
		readonly editor: JSHandle<Editor>,
	) {}

	/**
	 * Once the window's scene is there. It is drawn in half the window's resolution, since software does it, unless a
	 * test looks at single pixels.
	 */
	static async of(window: TestWindow, { isSharp = false } = {}): Promise<Viewport> {
		const handle = await window.page.waitForFunction(() => {
			const main = document.getElementById("korvale-editor-main-div") as unknown as Record<string, { child: unknown }>;
			const key = Object.keys(main).find((name) => name.startsWith("__reactContainer"))!;
			// React keeps its components in a tree; the editor's root is the first with a layout.
			type Fiber = { stateNode?: Partial<Editor> | null; child: Fiber | null } | null;
			for (let fiber = main[key] as Fiber; fiber; fiber = fiber.child) {
				if (fiber.stateNode?.layout) {
					return fiber.stateNode.layout.preview?.scene && (fiber.stateNode as Editor);
				}
			}
			return undefined;
		});
		if (!isSharp) {
			await handle.evaluate((editor) => {
				(editor as Editor).layout.preview.engine!.hardwareScalingLevel = 2;
			});
		}
		return new Viewport(window, handle as JSHandle<Editor>);
	}

	/** An empty scene, as another project gets it. */
	async reset(): Promise<void> {
		await this.editor.evaluate((editor) => editor.layout.preview.reset());
	}

	/** The position on the page of a point of the scene. */
	async toPage(point: Point): Promise<{ x: number; y: number }> {
		return this.editor.evaluate(({ layout: { preview } }, [x, y, z]) => {
			const { m } = preview.scene!.activeCamera!.getTransformationMatrix();
			const [right, up, depth] = [0, 1, 3].map((at) => x * m[at]! + y * m[at + 4]! + z * m[at + 8]! + m[at + 12]!) as Point;
			const box = preview.canvas!.getBoundingClientRect();
			return { x: box.left + (right / depth / 2 + 0.5) * box.width, y: box.top + (0.5 - up / depth / 2) * box.height };
		}, point);
	}

	/** The middle of a handle of the gizmo, such as "xGizmo", in the scene, and how far it reaches sideways. */
	async handle(name: string): Promise<{ center: Point; radius: number }> {
		return this.editor.evaluate(({ layout: { preview } }, name) => {
			const gizmo = preview.gizmo.currentGizmo as unknown as Record<string, { grip: AbstractMesh }>;
			const { grip } = gizmo[name]!;
			grip.computeWorldMatrix(true);
			const { centerWorld, maximumWorld } = grip.getBoundingInfo().boundingBox;
			return { center: centerWorld.asArray() as Point, radius: maximumWorld.x - centerWorld.x };
		}, name);
	}

	/** Pulls from one point of the scene to another, as they are seen. */
	async drag(from: Point, to: Point): Promise<void> {
		await this.window.drag(await this.toPage(from), await this.toPage(to));
		await this.drawn(1);
	}

	/** Lets files of the project fall onto a point of the scene. */
	async dropAssets(point: Point, ...files: string[]): Promise<void> {
		await this.dropAssetsWith({}, point, ...files);
	}

	async dropAssetsWith(keys: { shiftKey?: boolean }, point: Point, ...files: string[]): Promise<void> {
		const place = await this.toPage(point);
		await this.editor.evaluate(
			({ layout: { preview } }, { x, y, files, keys }) => {
				const dataTransfer = new DataTransfer();
				dataTransfer.setData("assets", JSON.stringify(files));
				preview.canvas!.dispatchEvent(
					new DragEvent("drop", { dataTransfer, clientX: x, clientY: y, ...keys, bubbles: true, cancelable: true }),
				);
			},
			{ ...place, files, keys },
		);
	}

	/** World position of an object, by its name. */
	async worldPosition(name: string): Promise<Point> {
		return this.editor.evaluate(
			({ layout: { preview } }, name) => preview.scene!.getNodeByName(name)!.getWorldMatrix().getTranslation().asArray() as Point,
			name,
		);
	}

	/** The position of the user's view, and its direction. */
	async view(): Promise<{ position: Point; ahead: Point }> {
		return this.editor.evaluate(({ layout: { preview } }) => {
			const { m } = preview.scene!.activeCamera!.getWorldMatrix();
			return { position: [m[12]!, m[13]!, m[14]!], ahead: [m[8]!, m[9]!, m[10]!] };
		});
	}

	/** The colour of the view at a point of the scene. */
	async color(point: Point): Promise<[red: number, green: number, blue: number]> {
		await this.drawn(1);
		return this.colorNow(point);
	}

	/** The same without a wait for frames, which brings some. */
	async colorNow(point: Point): Promise<[red: number, green: number, blue: number]> {
		const { x, y } = await this.toPage(point);
		const picture = await this.window.page.screenshot({
			clip: { x: Math.floor(x), y: Math.floor(y), width: 1, height: 1 },
			...withoutToolbar,
		});
		const { data } = await sharp(picture).removeAlpha().raw().toBuffer({ resolveWithObject: true });
		return [data[0]!, data[1]!, data[2]!];
	}

	/** Numbers of an object as they are, not as the inspector rounds them. */
	async read(name: string, property: "position" | "rotation" | "scaling"): Promise<Point> {
		return this.editor.evaluate(
			({ layout: { preview } }, [name, property]) =>
				(preview.scene!.getNodeByName(name!) as never as Record<string, { asArray(): Point }>)[property!]!.asArray(),
			[name, property],
		);
	}

	/** Until this many frames more have gone by, and the canvas shows what there is. */
	async drawn(frames = 3): Promise<void> {
		await this.editor.evaluate(
			({ layout: { preview } }, frames) =>
				new Promise<void>((resolve) => {
					const engine = preview.engine!;
					const drawing = engine.renderer!;
					const enough = drawing.frameCount + engine.views.length * 2;
					let left = frames;
					const observer = engine.onEndFrameObservable.add(() => {
						// Where things never stop moving, the second frame of each view was begun after this moment.
						if (--left < 0 && (!drawing.isBehind || drawing.frameCount >= enough)) {
							engine.onEndFrameObservable.remove(observer);
							resolve();
						}
					});
				}),
			frames,
		);
	}

	/** Frames of the engine while the page has so many. */
	async countFrames(pageFrames: number): Promise<number> {
		return this.editor.evaluate(async ({ layout: { preview } }, pageFrames) => {
			const { engine } = preview;
			const before = engine!.frameId;
			for (let frame = 0; frame < pageFrames; frame++) {
				await new Promise(requestAnimationFrame);
			}
			return engine!.frameId - before;
		}, pageFrames);
	}

	/** Until nothing happens any more, so that the page asks for no frames. */
	async rests(): Promise<void> {
		await this.editor.evaluate(async () => {
			const { requestAnimationFrame } = window;
			let requests = 1;
			window.requestAnimationFrame = (callback) => {
				requests++;
				return requestAnimationFrame(callback);
			};
			while (requests > 0) {
				requests = 0;
				await new Promise((resolve) => setTimeout(resolve, 300));
			}
			window.requestAnimationFrame = requestAnimationFrame;
		});
	}

	/** The text of a field of the inspector. */
	field(label: string): Promise<string> {
		return this.window.page.getByTestId("inspector").getByLabel(label, { exact: true }).inputValue();
	}
}
