/*
 * Describes the Preview menu and derives its screenshot lines from one table of sizes, so that a
 * size and its menu line can't differ.
 */
import type { CommandItem, Menu } from "./command-item.ts";

/** Resolutions of saved screenshots. */
export const screenshotSizes: { name?: string; width: number; height: number }[] = [
	{ name: "720p", width: 1280, height: 720 },
	{ name: "1080p", width: 1920, height: 1080 },
	{ name: "4K", width: 3840, height: 2160 },
	...[512, 1024, 2048, 4096].map((size) => ({ width: size, height: size })),
];

const screenshots = screenshotSizes.map(({ name, width, height }): CommandItem => {
	const size = `${width}x${height}`;
	// The size alone makes the id, such as "screenshot-1280x720", so no size may occur twice in
	// the table.
	const id = `screenshot-${size}`;
	// A named size reads "720p (1280x720)" in the native menu, while the window shows "(1280x720)"
	// as a remark; a square one is just "512x512".
	return name ? { id, text: `${name} (${size})`, window: { text: name, remark: `(${size})` } } : { id, text: size };
});

/**
 * The submenu cuts the table by position: the first three sizes are landscape, the rest square.
 * Another landscape size must move both cuts.
 */
export const previewMenu: Menu = {
	title: "Preview",
	groups: [
		[
			{ id: "gizmo-position", text: "Position", keys: "CommandOrControl+T" },
			{ id: "gizmo-rotation", text: "Rotation", keys: "CommandOrControl+R" },
			{ id: "gizmo-scaling", text: "Scaling", keys: "CommandOrControl+D" },
		],
		[{ id: "focus-selection", text: "Focus Selected Object", keys: "CommandOrControl+F", isSceneKey: true }],
		[{ id: "edit-camera", text: "Edit Camera" }],
		[
			{
				text: "Screenshot",
				items: [{ heading: "Landscape" }, ...screenshots.slice(0, 3), { heading: "Square" }, ...screenshots.slice(3)],
			},
		],
		[{ id: "play-scene", text: "Play Scene", keys: "CommandOrControl+B", window: { remark: "" } }],
	],
};
