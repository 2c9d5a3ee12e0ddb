/*
 * Registers an invented kind of asset and leads it through the editor's features, to show that a
 * registration is enough for them to work with it. The second test is one long story on a real
 * temporary folder: each step uses the path, node or tab that an earlier one left behind, so their
 * order matters. The editor is a partial one, whose layout records opened tabs as text.
 */
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { TransformNode, Vector3 } from "korvale";
import { renderToStaticMarkup } from "react-dom/server";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../tests/support/selecting-editor.ts";
import { getAddGroups } from "../editor/layout/assets-browser/add-menu.ts";
import type { EditorAssetsBrowser } from "../editor/layout/assets-browser/assets-browser.tsx";
import { AssetsBrowserItem } from "../editor/layout/assets-browser/item.tsx";
import type { Editor } from "../editor/main.tsx";
import { copyAssets } from "../project/export/export.ts";
import { moveAssets } from "../project/moves/move-assets.ts";
import { waitForRewriting } from "../project/moves/rewrite-references.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { dropAssets } from "./drop.ts";
import { addAssetFacts, listAssetNames } from "./index.ts";
import { type AssetEditorProps, addAssetKind, getKindOfName } from "./kind.ts";
import { createAsset } from "./new-asset.ts";
import { openAsset } from "./open.ts";
import { reloadAsset } from "./reload.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

// A kind of asset that no layer has heard of: a folder with the recipe of a dish.
addAssetFacts("dish", { extensions: [".dish"], isPackage: true, isExported: true, namesOthers: true });
// Registered while the module loads, after the facts about its name and ending and before a test
// runs.
addAssetKind("dish", {
	create: [[{ text: "Dish", make: (editor, folder) => createAsset(editor, folder, "New Dish", "dish", cook) }]],
	// The node gets the path as its name, by which the test recognizes it.
	drop: (editor, path, { point }) => {
		const node = new TransformNode(path, editor.layout.preview.scene!);
		node.position.copyFrom(point!);
	},
	reload: { type: "dish", fromFile: () => 3 },
	Thumbnail: ({ path }) => <b>{`Smells of ${path}`}</b>,
	open: { tab: { title: "Kitchen", load: async () => ({ default: Kitchen }) } },
});

/**
 * The recipe names its own asset by its path in the project, so a move has to rewrite a file that
 * lies inside the moved folder.
 */
async function cook(path: string): Promise<void> {
	await mkdir(path);
	await writeFile(join(path, "recipe.json"), JSON.stringify({ after: "assets/New Dish.dish" }));
}

const Kitchen = ({ absolutePath }: AssetEditorProps) => <>{absolutePath}</>;

const tabs = new Map<string, string>();
const { editor: window, scene } = createSelectingEditor();
const editor = window as Editor; // as far as assets use it
let folder = "";
const inAssets = (name: string) => join(folder, "assets", name);

// The project's path goes into both the shared configuration and the editor's state, as
// createAsset reads it from the latter.
beforeAll(async () => {
	folder = await mkdtemp(join(tmpdir(), "new-kind-"));
	await mkdir(inAssets("menu"), { recursive: true });
	const projectPath = join(folder, "project.kvleditor");
	projectConfiguration.path = projectPath;
	Object.assign(editor.state, { projectPath, lastOpenedScenePath: null });
	Object.assign(editor.layout.inspector, { state: {} });
	Object.assign(editor.layout, {
		assets: { refreshItems() {}, setSelectedFile() {} },
		hasTab: (id: string) => tabs.has(id),
		showPanel() {},
		// Renders the component at once and keeps the text, so a tab still shows the path that it
		// was opened with after the asset has moved.
		addLayoutTab: (component: Parameters<typeof renderToStaticMarkup>[0], { id, title }: { id: string; title: string }) =>
			tabs.set(id, `${title}: ${renderToStaticMarkup(component)}`),
	});
});
afterAll(async () => {
	// The configuration is shared by the whole module graph, so it must not go on naming a folder
	// that is being removed.
	projectConfiguration.path = null;
	await rm(folder, { recursive: true });
});

test("each kind in the list has a file that says how it behaves", () => {
	// Compares names instead of a count, so a failure tells which kinds lack their behaviour.
	expect(listAssetNames().filter((name) => !getKindOfName(name))).toEqual([]);
});

test("a new kind is made, seen, dropped, followed, opened, moved and packed", async () => {
	const browser = {
		props: { editor },
		state: { browsedPath: inAssets("") },
		isAssetsFolder: () => true,
		getThumbnailKey: () => "",
	} as unknown as EditorAssetsBrowser; // as far as menu and cells use it
	const entry = getAddGroups(browser)
		.flat()
		.find(({ text }) => text === "Dish")!;
	await entry.run!({ shiftKey: false });
	const path = inAssets("New Dish.dish");
	expect(existsSync(path)).toBe(true);
	const cell = <AssetsBrowserItem browser={browser} path={path} isFolder isSelected={false} isRenaming={false} />;
	expect(renderToStaticMarkup(cell)).toContain(`Smells of ${path}`);

	// The second path belongs to no kind, and must not keep the dish from being dropped.
	dropAssets(editor, [path, inAssets("of no kind.txt")], null, { point: new Vector3(1, 2, 3), isRemote: false });
	const [dropped] = scene.transformNodes.slice(-1);
	expect([dropped!.name, dropped!.position.asArray()]).toEqual([path, [1, 2, 3]]);
	// The 3 is what the kind's own fromFile returns, passed through unchanged.
	expect(await reloadAsset(editor, path)).toEqual({ path: "assets/New Dish.dish", type: "dish", reloaded: 3 });
	// Gives the scene a reference to the asset, which the move below has to follow.
	dropped!.metadata = { menu: "assets/New Dish.dish" };

	await openAsset(editor, path);
	const moved = inAssets("menu/Soup.dish");
	expect(await moveAssets(editor, [{ from: path, to: moved }])).toEqual([]);
	expect(dropped!.metadata["menu"]).toBe("assets/menu/Soup.dish");
	await openAsset(editor, moved);
	// The second opening finds the tab under the moved path and shows it again. A second entry
	// here would mean that the tab had lost its file.
	expect([...tabs.values()]).toEqual([`Kitchen: ${path}`]);

	// The packed recipe can name the new place only if the rewriting of files is done before the
	// copy is made.
	await waitForRewriting(folder);
	await copyAssets(editor, folder, {}, () => {});
	expect(await readFile(join(folder, "public/scene/assets/menu/Soup.dish/recipe.json"), "utf8")).toBe('{"after":"assets/menu/Soup.dish"}');
});
