/*
 * Describes splat parts as an object kind and makes further parts from one. Clones and copies both
 * go through `showAgain`, which adds a part to the same splat mesh, so the splats themselves
 * aren't doubled. Both give null if no part can be added.
 */
import type { GaussianSplattingPartProxyMesh } from "korvale";
import { Box } from "lucide-react";
import { giveNewIds } from "../tools/new-ids.ts";
import { copyMetadata } from "../tools/node/metadata.ts";
import type { ObjectKind } from "./kind.ts";
import { completeMeshForGame } from "./mesh/game-record.ts";
import { addGaussianSplattingMeshPartProxyMesh } from "./splat/add-part.ts";
import { configureGaussianSplattingMeshFromData, splatFiles } from "./splat/splat-files.ts";

const copySuffix = " (Proxy Mesh)";

/** Shows the same splats once more, with a transform of its own. */
function showAgain(part: GaussianSplattingPartProxyMesh, name: string): GaussianSplattingPartProxyMesh | null {
	const { baseGaussianSplattingMesh: source } = part;
	const twin = source && addGaussianSplattingMeshPartProxyMesh(source, part.getScene());
	if (twin) {
		// The twin must not take over the ids of its source, so they are dropped before the record
		// is applied.
		const { id: _id, uniqueId: _uniqueId, ...record } = part.serialize();
		configureGaussianSplattingMeshFromData(twin, { ...record, name });
		twin.parent = part.parent;
		part.physicsAggregate?.clone(twin);
	}
	return twin;
}

export const splat: ObjectKind<GaussianSplattingPartProxyMesh> = {
	classNames: ["GaussianSplattingMesh", "GaussianSplattingMeshBase", "GaussianSplattingPartProxyMesh"],
	family: "mesh",
	file: splatFiles,
	completeForGame: completeMeshForGame,
	clone: showAgain,
	// Saving groups parts by this very mesh and passes over parts without one.
	completeClone(part, clone) {
		clone.baseGaussianSplattingMesh = part.baseGaussianSplattingMesh;
	},
	copy(part) {
		// Cutting the suffix first keeps it from piling up: a copy of "rock (Proxy Mesh)" has that
		// same name again.
		const copy = showAgain(part, `${part.name.replace(copySuffix, "")}${copySuffix}`);
		if (copy) {
			giveNewIds(copy);
			copyMetadata(part, copy);
		}
		return copy;
	},
	icon: Box,
	look: "fill-current/20",
};
