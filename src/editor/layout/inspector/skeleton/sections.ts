/*
 * Lists the inspector rows of a skeleton: a section with two editable properties, then the
 * components for its animation ranges and the meshes bound to it.
 */
import type { Skeleton } from "korvale";
import { onSkeletonModifiedObservable } from "../../../../tools/observables.ts";
import type { Row } from "../../../fields/row-kinds.ts";
import { AnimationRanges } from "./animation-ranges.tsx";
import { BoundMeshes } from "./bound-meshes.tsx";

/** Shown for the skeleton itself, and for each mesh that uses it. */
export const skeletonSections: Row<Skeleton>[] = [
	{
		kind: "section",
		title: "Skeleton",
		rows: [
			{
				kind: "text",
				label: "Name",
				property: "name",
				// Hands over the skeleton itself, so observers can tell which one has a new name.
				follow: (skeleton) => onSkeletonModifiedObservable.notify(skeleton),
			},
			{ kind: "switch", label: "Need Initial Skin Matrix", property: "needInitialSkinMatrix" },
		],
	},
	{ kind: "component", component: AnimationRanges },
	{ kind: "component", component: BoundMeshes },
];
