/*
 * Describes the path from a marketplace to the project: search a service, then download by the
 * `assetId` that the search gave.
 */
import { choice, type ToolTable, text } from "./tool-table.ts";

/**
 * One object serves all three tools, so a service is added in one place. Only `open_marketplace`
 * can do without it.
 */
const source = choice(["ambientcg", "polyhaven", "sketchfab"], "The service to ask.");

export const marketplaceTools = {
	open_marketplace: { description: "Shows the user the marketplace of free assets.", arguments: { source } },
	search_marketplace: {
		description: "Searches a service for assets and shows the user the results.",
		arguments: {
			source,
			query: text("What to look for."),
			type: text('What kind of asset, such as "models", "textures" or "hdris" for polyhaven.'),
		},
		required: ["source", "query"],
	},
	download_marketplace_asset: {
		description: "Brings an asset of a service into the project.",
		arguments: {
			source,
			assetId: text("Its id, from search_marketplace."),
			resolution: text('Such as "2k". Default: the first that there is.'),
		},
		required: ["source", "assetId"],
	},
} satisfies ToolTable;
