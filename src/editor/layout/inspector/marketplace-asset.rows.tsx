/*
 * Recognises an asset of the marketplace and shows it with a single component in place of a table
 * of fields.
 */
import { type MarketplaceAssetInspectorObject, MarketplaceAssetView } from "../../../marketplace/asset-view.tsx";
import type { Editor } from "../../main.tsx";
import type { ObjectInspector } from "./object-inspector.ts";

/**
 * Only the presence of the marker counts, not its value. Null and primitives are ruled out first,
 * since "in" throws on them.
 */
export const isMarketplaceAsset = (object: unknown): object is MarketplaceAssetInspectorObject =>
	typeof object === "object" && object !== null && "isMarketplaceAssetInspectorObject" in object;

/** The asset that was clicked in the marketplace. */
export const inspector: ObjectInspector<MarketplaceAssetInspectorObject> = {
	accepts: isMarketplaceAsset,
	rows: [{ kind: "component", component: ({ editor, object }) => <MarketplaceAssetView editor={editor as Editor} object={object} /> }],
};
