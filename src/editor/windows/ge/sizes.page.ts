/*
 * Draws the same menu twice, once as the editor paints it and once over an empty scene, and
 * returns how much the pixels differ. Both sides start from one record whose size is that of the
 * view, so shares and alignments have to come out alike.
 */
import { Color4, FreeCamera, Scene, Vector3 } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import { compareImages, openTestEngine } from "../../../../packages/korvale/src/draw/testEngine.page.ts";
import { Design } from "./design.ts";
import { paintDesign } from "./paint.ts";

const label = (text: string) => ({ className: "Text", text, fontSize: 14 });

/** Shares, alignments and lines: all that depends on the room. */
const root = {
	className: "Container",
	width: "100%",
	height: "100%",
	children: [
		{
			className: "Column",
			width: "50%",
			height: "80%",
			gap: 8,
			padding: 10,
			background: "#224488",
			cornerRadius: 6,
			children: [label("A harbour at night, long before the ships come"), { className: "Button", width: "75%", children: [label("Play")] }],
		},
		{ className: "Row", width: "100%", horizontalAlignment: "right", verticalAlignment: "bottom", top: -4, children: [label("Version 1")] },
	],
};

/** How much the menu on the table of its editor differs from the one over a scene, for a view of this size. */
export async function compareAt(width: number, height: number): Promise<number> {
	const record = { guiType: "fullscreen", name: "Menu", content: { root, width, height } };
	const design = new Design();
	// The editor gets a copy, so that nothing it changes can reach the content that the scene
	// reads below.
	await design.getFileOptions("/menu.gui").show(structuredClone(record));
	const [table, ground] = [0, 1].map(() => Object.assign(document.createElement("canvas"), { width, height }).getContext("2d")!);
	// Without zoom and offset, the edge line of the menu falls just outside the canvas and can't
	// disturb the comparison.
	paintDesign(table!, design, { zoom: 1, left: 0, top: 0 }, null);
	// The canvas is transparent where the menu is. Black, the initial fill colour, stands in for
	// the clear colour of the scene.
	ground!.fillRect(0, 0, width, height);
	ground!.drawImage(table!.canvas, 0, 0);

	const engine = (await openTestEngine(false, width, height))!; // WebGL is offered everywhere
	const scene = new Scene(engine.engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	new FreeCamera("camera", new Vector3(0, 0, -5), scene);
	AdvancedDynamicTexture.CreateFullscreenUI("menu", true, scene).parseContent(record.content);
	const pixels = await engine.read(scene);
	engine.engine.dispose();
	return compareImages(ground!.getImageData(0, 0, width, height).data, pixels);
}
