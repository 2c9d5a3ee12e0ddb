/*
 * Lets agents open the marketplace, search a service and download an asset into the project,
 * through the panel that the user sees. Each handler first waits for that panel; search and
 * download then get the provider from it and ask the provider themselves. Loosely written kinds
 * and qualities are matched with the service's own names on the way.
 */
import { paths } from "desktop-shell/page";
import type { EditorMarketplaceBrowser } from "../../editor/layout/marketplace/marketplace.tsx";
import type { Editor } from "../../editor/main.tsx";
import { getAssetDir } from "../../marketplace/download-root.ts";
import { importWithNotices } from "../../marketplace/import-with-notices.tsx";
import type { MarketplaceProvider } from "../../marketplace/provider.ts";
import type { MarketplaceFilters } from "../../marketplace/records.ts";
import { waitUntil } from "../../tools/tools.ts";
import type { marketplaceTools } from "../descriptions/marketplace.ts";
import type { HandlersOf } from "../handler.ts";
import { getProjectFolder } from "../project.ts";

/** The user sees what is searched and loaded. */
async function openPanel({ layout }: Editor): Promise<EditorMarketplaceBrowser> {
	// A panel that already has a tab is brought to the front; toggling is only for one that has
	// none.
	if (layout.hasTab("marketplace")) {
		layout.selectTab("marketplace");
	} else {
		layout.togglePanel("marketplace");
	}
	// After a toggle the panel isn't there at once, and callers use its methods right away.
	await waitUntil(() => layout.marketplace);
	return layout.marketplace!; // waited for above
}

/** Agents write "texture" for "textures", and "2k" for "2K". */
const toPlain = (name: string): string => name.toLowerCase().replace(/s$/, "");

/** The service's own name for a kind of asset; undefined when it has no such kind. */
function toFilters(provider: MarketplaceProvider, type: unknown): MarketplaceFilters | undefined {
	// The kind isn't passed on here; the search is narrowed to what can be downloaded.
	if (provider.id === "sketchfab") {
		return { downloadable: true };
	}
	// The first filter with a fitting option wins, and its `id` becomes the key: "Texture" gives
	// `{ type: "textures" }` if the filter `type` offers "textures".
	for (const { id, options = [] } of provider.getSearchFilters()) {
		const option = options.find(({ value }) => value && toPlain(value) === toPlain(String(type ?? "")));
		if (option) {
			return { [id]: option.value };
		}
	}
	return undefined;
}

export const marketplaceHandlers: HandlersOf<typeof marketplaceTools> = {
	async open_marketplace(_scene, { source }, { editor }) {
		const panel = await openPanel(editor);
		if (source) {
			await panel.selectProviderAndSearch(source);
		}
		return { opened: true };
	},

	async search_marketplace(_scene, { source, query = "", type = null }, { editor }) {
		const panel = await openPanel(editor);
		const provider = panel.getProviderBySource(source);
		const filters = provider && toFilters(provider, type);
		// This search fills the panel for the user; the next one, with the same filters, gets the
		// results for the agent.
		await panel.selectProviderAndSearch(source, query, filters);
		const { assets } = await provider!.search(query, undefined, filters); // if it is missing, the panel has failed
		return { results: assets.map((asset) => ({ ...asset, type })) };
	},

	async download_marketplace_asset(_scene, { source, assetId, resolution }, { editor }) {
		// Comes first, as the lines below count on an open project.
		const projectFolder = getProjectFolder();
		const projectPath = editor.state.projectPath!; // a project is open
		const panel = await openPanel(editor);
		const provider = panel.getProviderBySource(source);
		if (!provider) {
			throw new Error(`Unknown marketplace source: ${source}`);
		}
		const asset = await provider.getAssetDetails(assetId);
		const options = asset.downloadOptions ?? {};
		const qualities = Object.keys(options);
		// A quality that isn't offered gives the first one instead of an error: "8k" with 1K and
		// 2K on offer takes 1K. The answer names the quality taken, so the agent can notice.
		const quality = qualities.find((name) => toPlain(name) === toPlain(String(resolution ?? ""))) ?? qualities[0] ?? "";
		// The first format listed for that quality is taken; without any there is nothing to
		// import.
		const [type] = Object.keys(options[quality] ?? {});
		if (!type) {
			const needsSignIn = provider.login && !provider.isAuthenticated;
			// A problem that the asset itself reports goes before the hint to sign in.
			const reason = asset.problem ?? (needsSignIn ? `The user must sign in to ${provider.title} first, in the marketplace panel.` : "");
			throw new Error(`No downloadable options available for asset: ${assetId}${reason && `. ${reason}`}`);
		}
		// Awaited, so that the answer with the path comes only after the import.
		await importWithNotices(editor, provider, asset, { quality, type });
		return {
			downloadedPath: paths.relative(projectFolder, getAssetDir(provider, assetId, projectPath)),
			resolution: quality,
			format: type,
		};
	},
};
