import type { WindowMenu } from "./commands.ts";

/** What lies in the middle of a window, and can be looked at closer. */
export interface Zoomed {
	zoomBy(factor: number): unknown;
	/** One pixel of the screen for each of its own. */
	showActualSize(): unknown;
	fit(): unknown;
}

export const getZoomMenu = (getView: () => Zoomed | null): WindowMenu => [
	"View",
	[
		[
			{ text: "Zoom In", keys: "CommandOrControl+=", run: () => getView()?.zoomBy(1.25) },
			{ text: "Zoom Out", keys: "CommandOrControl+-", run: () => getView()?.zoomBy(1 / 1.25) },
		],
		[
			{ text: "Actual Size", keys: "CommandOrControl+0", run: () => getView()?.showActualSize() },
			{ text: "Fit", keys: "CommandOrControl+1", run: () => getView()?.fit() },
		],
	],
];
