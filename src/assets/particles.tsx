/*
 * Lets node particle systems be created, applied, reloaded and opened in a window of their own.
 * Reloading ends in the same function whether the content is read from the file or arrives as
 * news.
 */
import { NodeParticleSystemSet } from "korvale";
import { Sparkles } from "lucide-react";
import { applyParticleSetAsset } from "../editor/edits/apply-particle-set.ts";
import type { Editor } from "../editor/main.tsx";
import { readNumberedFile } from "../project/numbered-files.ts";
import { reloadNodeParticleSystemSets } from "../project/reload/particle-sets.ts";
import { UniqueNumber } from "../tools/tools.ts";
import type { AssetKind } from "./kind.ts";
import { createJsonAsset } from "./new-asset.ts";
import { icon } from "./thumbnails/icons.tsx";

export const nodeParticleSystemSet: AssetKind = {
	create: [[{ text: "Node Particle System", make: addNodeParticleSystem }]],
	Thumbnail: icon(Sparkles),
	apply: applyParticleSetAsset,
	reload: {
		type: "particle-system",
		fromFile: async (editor, path) => reloadNodeParticleSystemSets(editor, await readNumberedFile(path)),
		fromNews: reloadNodeParticleSystemSets,
	},
	open: { window: "nodeParticleSystemSet" },
};

function addNodeParticleSystem(editor: Editor, folder: string): Promise<string> {
	// Built without a scene, since it is needed only for its serialized defaults.
	const set = new NodeParticleSystemSet("New Node Particle System Set");
	set.setToDefault();
	// The serialized set is spread last, so its values win wherever it has an `id` or `uniqueId`
	// of its own.
	return createJsonAsset(editor, folder, set.name, "nodeParticleSystemSet", {
		id: set.id,
		uniqueId: UniqueNumber.Get(),
		...set.serialize(),
	});
}
