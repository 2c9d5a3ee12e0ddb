/*
 * Checks how the marketplace handlers search and download, with an invented provider and panel, so
 * that no service is asked and no file is loaded. `openPanel` builds the context that a handler
 * gets, and the mocked importer keeps the arguments that tell which file was chosen.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { Editor } from "../../editor/main.tsx";
import { importWithNotices } from "../../marketplace/import-with-notices.tsx";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { marketplaceHandlers } from "./marketplace.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../marketplace/import-with-notices.tsx", () => ({ importWithNotices: vi.fn() }));
// Lies within the project folder set below, so the handler's relative path comes out as
// "assets/rock".
vi.mock("../../marketplace/download-root.ts", () => ({ getAssetDir: () => "/game/assets/rock" }));

function openPanel(provider: object) {
	projectConfiguration.path = "/game/project.kvleditor";
	// The path is shared by the whole module graph and would otherwise leak into the next test.
	onTestFinished(() => {
		projectConfiguration.path = null;
	});
	const marketplace = { getProviderBySource: () => provider, selectProviderAndSearch: async () => {} };
	// The tab is there and the panel is set, so the handler has nothing to wait for.
	const layout = { hasTab: () => true, selectTab() {}, marketplace };
	return { editor: { layout, state: { projectPath: projectConfiguration.path } } as unknown as Editor }; // what the tools use of it
}

test("agents may write kinds and qualities as they like, and hear what came", async () => {
	const search = vi.fn(async () => ({ assets: [] }));
	const context = openPanel({
		id: "polyhaven",
		search,
		// "Texture" and "textures" both become "texture" when compared; the search must get the
		// service's own spelling.
		getSearchFilters: () => [{ id: "type", options: [{ value: "textures" }, { value: "models" }] }],
		// "2k" has to find the second quality and not fall back to the first, which would give
		// jpg.
		getAssetDetails: async () => ({ downloadOptions: { "1K": { jpg: {} }, "2K": { png: {} } } }),
	});
	await marketplaceHandlers.search_marketplace(null as never, { source: "polyhaven", query: "rock", type: "Texture" }, context as never);
	expect(search).toHaveBeenCalledWith("rock", undefined, { type: "textures" });
	const download = { source: "polyhaven", assetId: "rock", resolution: "2k" };
	expect(await marketplaceHandlers.download_marketplace_asset(null as never, download, context as never)).toEqual({
		downloadedPath: "assets/rock",
		resolution: "2K",
		format: "png",
	});
	expect(vi.mocked(importWithNotices).mock.lastCall?.[3]).toEqual({ quality: "2K", type: "png" });
});

test("who isn't signed in hears that, and not only that there is nothing", async () => {
	// No download options, a `login` and no session: together these bring the hint about signing
	// in.
	const provider = { title: "Sketchfab", login: async () => {}, isAuthenticated: false, getAssetDetails: async () => ({}) };
	const download = marketplaceHandlers.download_marketplace_asset(null as never, { assetId: "car" }, openPanel(provider) as never);
	await expect(download).rejects.toThrow("No downloadable options available for asset: car. The user must sign in to Sketchfab first");
});
