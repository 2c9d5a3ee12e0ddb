import type { IJsonModel, IJsonTabNode } from "flexlayout-react";

/** Stored layouts of another version are not read. */
export const layoutVersion = "5.0.0-alpha.3";

export const layoutStorageKey = "korvale-editor-layout";

/** A tab's id is also the key of the panel that it shows. */
function tab(id: string, name: string, enableClose = false): IJsonTabNode {
	return { type: "tab", id, name, component: id, enableClose, enableRenderOnDemand: false };
}

/** Panels that can't be closed. A stored arrangement without one of them is therefore invalid. */
export const fixedPanels = ["graph", "preview", "assets-browser", "animations", "console", "terminal", "inspector"];

const animations = tab("animations", "Animations");
const marketplace = tab("marketplace", "Marketplace", true);

/** Panels that may be missing in stored arrangements of this version, and the tabs beside which they are added. */
export const laterPanels = [{ panel: animations, neighborId: "assets-browser" }];

/** Panels that the user can close and open, and the tabs beside which they open. */
export const closablePanels = [{ panel: marketplace, neighborId: "assets-browser" }];

/** The panels of the default arrangement, by position. Those that this build doesn't include are left out. */
export function createDefaultLayout(hasPanel: (key: string) => boolean): IJsonModel {
	const modules = [
		tab("assets-browser", "Assets Browser"),
		animations,
		tab("console", "Console"),
		tab("terminal", "Terminal"),
		marketplace,
	];
	return {
		global: {
			tabSetEnableMaximize: true,
			// Keeps the inspector's tab visible, instead of hiding it in an overflow menu.
			tabSetEnableTabWrap: true,
			tabEnableRename: false,
			tabSetMinHeight: 50,
			tabSetMinWidth: 192,
			enableEdgeDock: false,
		},
		borders: [],
		layout: {
			type: "row",
			children: [
				{
					type: "row",
					weight: 75,
					children: [
						{
							type: "row",
							weight: 70,
							children: [
								{ type: "tabset", weight: 25, children: [tab("graph", "Graph")] },
								{ type: "tabset", weight: 75, children: [tab("preview", "Preview")] },
							],
						},
						{
							type: "tabset",
							id: "modules-tabset",
							weight: 57,
							active: true,
							children: modules.filter((module) => hasPanel(module.id!)),
						},
					],
				},
				{ type: "tabset", weight: 25, children: [tab("inspector", "Inspector")] },
			],
		},
	};
}
