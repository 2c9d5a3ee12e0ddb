import "../../ui/theme.css";
import "../../ui/forgive-slips.ts";
import { type ComponentType, createElement } from "react";
import { createRoot } from "react-dom/client";
import { type EditorWindowName, type EditorWindows, editorWindowAddresses } from "../../tools/editor-windows.ts";
import { onWindowMessage } from "../../tools/window-messages.ts";
import { pauseAfterCrashes } from "../crash-recovery.tsx";

// The page of a secondary window. The main process says after every load which window it is, and what it shows.

const pages: { [K in EditorWindowName]: () => Promise<{ default: ComponentType<EditorWindows[K]> }> } = {
	gui: () => import("./ge/index.tsx"),
	nodeMaterial: () => import("./nme/index.tsx"),
	nodeParticleSystemSet: () => import("./npe/index.tsx"),
	scene: () => import("./scene/index.tsx"),
};

const root = pauseAfterCrashes() ? null : createRoot(document.getElementById("korvale-editor-main-div")!);

onWindowMessage("window:launch", async (address, options) => {
	const names = Object.keys(pages) as EditorWindowName[]; // the keys of a literal
	const name = names.find((name) => address.endsWith(`/${editorWindowAddresses[name]}`));
	if (name && root) {
		const { default: Page } = await pages[name]();
		root.render(createElement(Page as ComponentType, options)); // each window is opened with its own options
	}
});
