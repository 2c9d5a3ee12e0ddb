/*
 * Paints a design on a canvas in two passes. First the controls draw themselves, clipped to the
 * menu and scaled by the view; then outlines are drawn over them in page pixels, so that they stay
 * one pixel wide at any zoom. `toView` leads from the pixels of the menu to those of the page, and
 * `isShown` also serves the outline of the tree.
 */
import { Container, type Control, Image } from "korvale-gui";
import { getBoundingRectangle, type Rectangle } from "./control-layout.ts";
import type { Design } from "./design.ts";

/** The scale and offset of the menu in the view: page pixels for each pixel of the menu, and the position of its corner. */
export interface ViewTransform {
	zoom: number;
	left: number;
	top: number;
}

export const minZoom = 0.1;
export const maxZoom = 8;

const colors = {
	edge: "#8b909b",
	hint: "#c3c8d2",
	chosen: "#5b9dff",
	pointed: "#5b9dff99",
};

/**
 * At a zoom of 2 and a `left` of 30, a box at 10 with a width of 50 comes to lie at 50 with a
 * width of 100.
 */
export const toView = ({ left, top, width, height }: Rectangle, view: ViewTransform): Rectangle => ({
	left: view.left + left * view.zoom,
	top: view.top + top * view.zoom,
	width: width * view.zoom,
	height: height * view.zoom,
});

/** Paints the menu as players will see it, and markings that only its author sees. */
export function paintDesign(context: CanvasRenderingContext2D, design: Design, view: ViewTransform, pointed: Control | null): void {
	const { designSize } = design.gui;
	const fineness = window.devicePixelRatio;
	const sheet = { left: 0, top: 0, ...designSize };
	const shown = toView(sheet, view);
	// From here on, a unit is a page pixel, however many pixels of the screen it has. This
	// replaces any transform left from the last painting.
	context.setTransform(fineness, 0, 0, fineness, 0, 0);
	context.clearRect(0, 0, context.canvas.width, context.canvas.height);

	context.save();
	context.beginPath();
	context.rect(shown.left, shown.top, shown.width, shown.height);
	context.clip();
	context.translate(view.left, view.top);
	context.scale(view.zoom, view.zoom);
	design.root.draw(context, sheet);
	// Ends the clipping and the zoom, which would cut off and thicken the outlines.
	context.restore();

	context.lineWidth = 1;
	const outline = (box: Rectangle, color: string, dashes: number[] = []) => {
		const { left, top, width, height } = toView(box, view);
		context.setLineDash(dashes);
		context.strokeStyle = color;
		// A line of one pixel is only sharp when centred between whole coordinates. It runs just
		// outside the box: from 10 to 110 in the view, it is drawn at 9.5 and 110.5.
		context.strokeRect(Math.round(left) - 0.5, Math.round(top) - 0.5, Math.round(width) + 1, Math.round(height) + 1);
	};
	for (const control of design.root.walk()) {
		if (control !== design.root && isShown(control) && showsNothing(control)) {
			outline(control.box, colors.hint, [4, 4]);
		}
	}
	outline(sheet, colors.edge);
	if (pointed && pointed !== design.root) {
		outline(pointed.box, colors.pointed);
	}
	for (const control of design.selected) {
		outline(control.box, colors.chosen, isShown(control) ? [] : [2, 2]);
	}
	if (design.movable.length > 1) {
		outline(getBoundingRectangle(design.movable.map(({ box }) => box)), colors.chosen);
	}
}

/**
 * A control within a hidden container is hidden too, whatever its own setting.
 */
export const isShown = (control: Control): boolean => control.isVisible && (control.parent === null || isShown(control.parent));

/** A container without colour, or a missing image: players see nothing there. */
const showsNothing = (control: Control): boolean =>
	control instanceof Image
		? !control.source || control.loadingError !== null
		: control instanceof Container && !control.background && !control.borderColor && control.children.length === 0;
