/*
 * Renders the title bar to static markup with the platform set to macOS, and checks that File,
 * Edit and Add appear in this order, while an empty component stands for the window title.
 */
import { application } from "desktop-shell/page";
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test, vi } from "vitest";
import type { Editor } from "../../main.tsx";
import { EditorToolbar } from "./toolbar.tsx";

// It needs a page.
vi.mock("./window-title.tsx", () => ({ WindowTitle: () => null }));

test("on macOS, the window has its menus, too: browsers show none for it", () => {
	application.platform = "darwin";
	const editor = { state: {}, props: {}, layout: {} } as unknown as Editor; // what the title bar reads
	expect(renderToStaticMarkup(createElement(EditorToolbar, { editor }))).toMatch(/File.*Edit.*Add/);
});
