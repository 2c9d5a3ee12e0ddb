import type { GaussianSplattingPartProxyMesh } from "korvale";
import { Box } from "lucide-react";
import { addGaussianSplattingMeshPartProxyMesh } from "../tools/mesh/splat.ts";
import type { ObjectKind } from "./kind.ts";
import { getMeshFocus } from "./mesh/focus.ts";
import { completeMeshForGame } from "./mesh/game-record.ts";
import { configureGaussianSplattingMeshFromData, splatFiles } from "./splat/splat-files.ts";

export const splat: ObjectKind<GaussianSplattingPartProxyMesh> = {
	classNames: ["GaussianSplattingMesh", "GaussianSplattingMeshBase", "GaussianSplattingPartProxyMesh"],
	family: "mesh",
	file: splatFiles,
	completeForGame: completeMeshForGame,
	/** Shows the same splats once more. */
	clone(part, name) {
		const { baseGaussianSplattingMesh: source } = part;
		const clone = source && addGaussianSplattingMeshPartProxyMesh(source, part.getScene());
		if (clone) {
			const { id: _id, uniqueId: _uniqueId, ...record } = part.serialize();
			configureGaussianSplattingMeshFromData(clone, { ...record, name });
			clone.parent = part.parent;
		}
		return clone;
	},
	icon: Box,
	look: "fill-current/20",
	getFocus: getMeshFocus,
};
