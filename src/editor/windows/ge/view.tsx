/*
 * Lays out the area where a menu is edited by hand, as layers: a pattern, the canvas, the frame
 * with its handles, and a rectangle. React only creates these elements; `DesignView` hands them to
 * the `DesignCanvas` when it is mounted and passes pointer events on to it. Images dropped from
 * the assets become controls through `addControl`. The hint and the zoom bar listen for changes
 * themselves, so that `DesignView` needn't be drawn again for them.
 */
import { Maximize, ZoomIn, ZoomOut } from "lucide-react";
import { type DragEvent, useEffect, useRef } from "react";
import { isAsset } from "../../../assets/index.ts";
import { getAssetName } from "../../../tools/project-configuration.ts";
import { Button } from "../../../ui/button.tsx";
import { useRedraw } from "../../../ui/use-redraw.ts";
import { assetsDragType, readDragged } from "../../dragged.ts";
import type { Design } from "./design.ts";
import type { DesignCanvas } from "./design-canvas.ts";
import type { Handle } from "./drags.ts";
import { selectText } from "./inspector.tsx";
import { addControl } from "./tree-edits.ts";
import { useDesign } from "./use-design.ts";

/**
 * `x` and `y` name the side that a handle sits on: -1 is left or upper, 1 is right or lower, and 0
 * is the middle of an edge. The four in the middle disappear within an element marked
 * `data-small`, which leaves the corners.
 */
const handles: (Handle & { name: string; classes: string })[] = [
	{ x: -1, y: -1, name: "upper left", classes: "-left-1 -top-1 cursor-nwse-resize" },
	{ x: 0, y: -1, name: "upper", classes: "in-data-small:hidden left-1/2 -ml-1 -top-1 cursor-ns-resize" },
	{ x: 1, y: -1, name: "upper right", classes: "-right-1 -top-1 cursor-nesw-resize" },
	{ x: 1, y: 0, name: "right", classes: "in-data-small:hidden -right-1 top-1/2 -mt-1 cursor-ew-resize" },
	{ x: 1, y: 1, name: "lower right", classes: "-right-1 -bottom-1 cursor-nwse-resize" },
	{ x: 0, y: 1, name: "lower", classes: "in-data-small:hidden left-1/2 -ml-1 -bottom-1 cursor-ns-resize" },
	{ x: -1, y: 1, name: "lower left", classes: "-left-1 -bottom-1 cursor-nesw-resize" },
	{ x: -1, y: 0, name: "left", classes: "in-data-small:hidden -left-1 top-1/2 -mt-1 cursor-ew-resize" },
];

/** The menu as it will be, to be edited by hand. */
export function DesignView({ design, canvas: designCanvas }: { design: Design; canvas: DesignCanvas }) {
	const canvas = useRef<HTMLCanvasElement>(null);
	const sheet = useRef<HTMLDivElement>(null);
	const frame = useRef<HTMLDivElement>(null);
	const rectangle = useRef<HTMLDivElement>(null);
	// React fills the refs before it runs effects, so none of them is null here. What `mount`
	// returns becomes the cleanup of the effect, which runs when the view goes away or gets
	// another `DesignCanvas`.
	useEffect(
		() => designCanvas.mount({ canvas: canvas.current!, sheet: sheet.current!, handles: frame.current!, rectangle: rectangle.current! }),
		[designCanvas],
	);

	const drop = (event: DragEvent) => {
		// Keeps the browser from handling the drop itself, for example by opening what was
		// dropped.
		event.preventDefault();
		const { x, y } = designCanvas.toMenu(event.nativeEvent);
		// `addControl` expects an offset from the centre of the menu. In a menu of 1920 × 1080, a
		// drop at 1000, 500 gives a `left` of 40 and a `top` of -40.
		const { width, height } = design.gui.designSize;
		// Assets other than images are skipped. Several images dropped at once get the same
		// offset; unless the root is a row or column, `addControl` shifts each later one by 20
		// pixels to the right and down until it no longer covers another exactly.
		for (const path of readDragged(event, assetsDragType).filter((path) => isAsset(path, "image", "bitmap"))) {
			addControl(
				design,
				{ className: "Image", source: getAssetName(path) },
				{ left: Math.round(x - width / 2), top: Math.round(y - height / 2) },
			);
		}
	};
	// The frame and the rectangle lie over the canvas but let the pointer through, so controls
	// below them can still be clicked. Only the handles catch it, and only the main button starts
	// a resize.
	return (
		<div className="relative h-full min-h-0 select-none overflow-hidden bg-[#17181b]">
			{/* A pattern behind the menu distinguishes transparent areas from dark ones. */}
			<div ref={sheet} className="absolute top-0 left-0 bg-[repeating-conic-gradient(#595d67_0_25%,#61656f_0_50%)] bg-size-[32px_32px]" />
			<canvas
				ref={canvas}
				aria-label="Design"
				className="relative block size-full touch-none"
				onPointerDown={({ nativeEvent }) => designCanvas.pointerDown(nativeEvent)}
				onPointerMove={({ nativeEvent }) => designCanvas.hover(nativeEvent)}
				onPointerLeave={() => designCanvas.leave()}
				onDoubleClick={({ nativeEvent }) => {
					designCanvas.selectInside(nativeEvent);
					// Its fields are only drawn in the next frame.
					requestAnimationFrame(selectText);
				}}
				onDragOver={(event) => event.preventDefault()}
				onDrop={drop}
			/>
			<div ref={frame} hidden className="pointer-events-none absolute top-0 left-0">
				{handles.map((handle) => (
					<span
						key={handle.name}
						data-handle={handle.name}
						className={`pointer-events-auto absolute size-2 rounded-[2px] border border-ring bg-white ${handle.classes}`}
						onPointerDown={({ nativeEvent }) => nativeEvent.button === 0 && designCanvas.startResize(nativeEvent, handle)}
					/>
				))}
			</div>
			<div ref={rectangle} hidden className="pointer-events-none absolute top-0 left-0 rounded-sm border border-ring bg-ring/15" />
			<FirstStep design={design} />
			<ZoomBar designCanvas={designCanvas} />
		</div>
	);
}

/** A hint for empty menus. */
function FirstStep({ design }: { design: Design }) {
	// Without this, the hint would stay after the first control is added, as `DesignView` doesn't
	// listen for edits.
	useDesign(design);
	return (
		design.root.children.length === 0 && (
			<p className="pointer-events-none absolute inset-0 grid place-content-center text-center text-base">
				Add texts, images and buttons from the upper left, or drop images here.
			</p>
		)
	);
}

/**
 * The zoom lives in the `DesignCanvas`, where React doesn't notice changes, so the bar has itself
 * drawn again through `onZoom`. That is a single function and not a list: a second bar for the
 * same canvas would take it from the first. On leaving, an empty function replaces it, so that it
 * can still be called.
 */
function ZoomBar({ designCanvas }: { designCanvas: DesignCanvas }) {
	const redraw = useRedraw();
	useEffect(() => {
		designCanvas.onZoom = redraw;
		return () => {
			designCanvas.onZoom = () => {};
		};
	}, [designCanvas, redraw]);
	// The two factors cancel each other out: from 100 %, zooming out gives 80 %, and zooming in
	// again gives 100 %.
	const buttons = [
		{ name: "Zoom Out", icon: ZoomOut, run: () => designCanvas.zoomBy(1 / 1.25) },
		{ name: "Zoom In", icon: ZoomIn, run: () => designCanvas.zoomBy(1.25) },
		{ name: "Fit", icon: Maximize, run: () => designCanvas.fit() },
	];
	return (
		<div className="absolute bottom-2 left-2 flex items-center rounded-md border bg-popover shadow-layer">
			<output aria-label="Zoom" className="w-12 text-center text-sm tabular-nums">
				{Math.round(designCanvas.view.zoom * 100)} %
			</output>
			{buttons.map(({ name, icon: Icon, run }) => (
				<Button key={name} variant="ghost" size="icon" className="size-7" aria-label={name} onClick={run}>
					<Icon className="size-4" />
				</Button>
			))}
		</div>
	);
}
