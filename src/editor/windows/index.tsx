import "../../ui/theme.css";
import { type ComponentType, createElement } from "react";
import { createRoot } from "react-dom/client";
import { onWindowMessage } from "../../tools/window-messages.ts";

// The page of a secondary window. The main process says after every load which module it shows, and on what.

/** Names as the main process knows them, without the application's folder. */
const windowModules: Record<string, () => Promise<{ default: unknown }>> = {
	"build/src/editor/windows/ge": () => import("./ge/index.tsx"),
	"build/src/editor/windows/nme": () => import("./nme/index.tsx"),
	"build/src/editor/windows/npe": () => import("./npe/index.tsx"),
	"build/src/editor/windows/scene": () => import("./scene/index.tsx"),
};

const root = createRoot(document.getElementById("korvale-editor-main-div")!);

onWindowMessage("window:launch", async (modulePath, options) => {
	const name = Object.keys(windowModules).find((name) => modulePath.endsWith(`/${name}`));
	if (name) {
		const { default: Root } = await windowModules[name]!();
		// Each component knows the options that its window is opened with.
		root.render(createElement(Root as ComponentType, options));
	}
});
