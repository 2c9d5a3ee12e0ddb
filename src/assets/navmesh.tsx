/*
 * Makes navigation meshes available as assets that are folders, not single files. A new one holds
 * a config.json with default parameters and empty mesh lists, and the code of its editor is loaded
 * when a tab is opened.
 */
import { files, paths } from "desktop-shell/page";
import { Route } from "lucide-react";
import type { Editor } from "../editor/main.tsx";
import type { AssetKind } from "./kind.ts";
import { createAsset, toJson } from "./new-asset.ts";
import { icon } from "./thumbnails/icons.tsx";

export const navmesh: AssetKind = {
	create: [[{ text: "Navmesh", make: addNavmesh }]],
	Thumbnail: icon(Route, { className: "rounded-lg ring-2 ring-orange-500 ring-inset" }),
	open: { tab: { title: "NavMesh Editor", neighborId: "inspector", load: () => import("../editor/layout/navmesh/editor.tsx") } },
};

/** Heights and widths count cells: 10 units of the scene each. */
const navMeshParameters = { ch: 1, cs: 10, walkableHeight: 1, walkableRadius: 1, keepIntermediates: true };

function addNavmesh(editor: Editor, folder: string): Promise<string> {
	return createAsset(editor, folder, "New NavMesh", "navmesh", async (path) => {
		// The folder has to exist before config.json can be written into it.
		await files.createFolder(path);
		await files.write(paths.join(path, "config.json"), toJson({ navMeshParameters, staticMeshes: [], obstacleMeshes: [] }));
	});
}
