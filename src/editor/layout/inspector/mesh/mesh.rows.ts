/*
 * Describes as data what the inspector shows for meshes, including instances. Each row names a
 * property or a component, and its `when` decides from the inspected mesh whether it appears. Rows
 * made with `on` hand a different object to the rows below them, such as the skeleton or a morph
 * target, so those rows can be written for that object's type. The table is found by the name of
 * its export, `inspector`, and by the ending of its file name.
 */
import { AbstractMesh, type InstancedMesh, type Mesh, type MorphTarget } from "korvale";
import { isAbstractMesh, isGaussianSplattingPartProxyMesh, isInstancedMesh, isMesh } from "../../../../tools/guards/nodes.ts";
import { getAllLights } from "../../../../tools/light/cluster.ts";
import { describeSource } from "../../../edits/apply-material.ts";
import { hasShadows } from "../../../edits/cast-shadows.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { nameRow, positionRow, rotationRow, scalingRow } from "../common-rows.ts";
import { CustomMetadataInspector } from "../custom-metadata.tsx";
import { MaterialSlot } from "../material-slot.tsx";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { skeletonSections } from "../skeleton/sections.ts";
import { CastShadows } from "./cast-shadows.tsx";
import { collisionsRow } from "./collisions.tsx";
import { decalSection } from "./decal-section.ts";
import { shapeSections } from "./geometry/rows.ts";
import { LevelsOfDetail } from "./levels-of-detail.tsx";
import { physicsRow } from "./physics.tsx";
import { describeType } from "./type.tsx";

const billboardModes = [
	{ text: "None", value: AbstractMesh.BILLBOARDMODE_NONE },
	{ text: "All", value: AbstractMesh.BILLBOARDMODE_ALL },
	{ text: "X", value: AbstractMesh.BILLBOARDMODE_X },
	{ text: "Y", value: AbstractMesh.BILLBOARDMODE_Y },
	{ text: "Z", value: AbstractMesh.BILLBOARDMODE_Z },
];

/**
 * These conditions get the inspected mesh and are shared by several rows below, so a change to one
 * affects all of them.
 */
const hasGeometry = (mesh: AbstractMesh) => mesh.geometry !== null;
const isSplatPart = (mesh: AbstractMesh): boolean => isGaussianSplattingPartProxyMesh(mesh);
/**
 * A splat part counts as seen even without geometry, so it keeps the switches for picking and
 * visibility, while the material and "Misc" rows depend on geometry alone.
 */
const isSeen = (mesh: AbstractMesh) => hasGeometry(mesh) || isSplatPart(mesh);

/** Sections that only meshes with triangles of their own have. */
const ownSections: Row<Mesh>[] = [...shapeSections, decalSection, { kind: "component", component: LevelsOfDetail }];

/**
 * One row serves for all morph targets: the table below repeats it with a different target each
 * time.
 */
const influenceRow: Row<MorphTarget> = {
	kind: "number",
	// Computed from the target, because a fixed label would be the same for all of them.
	label: (target) => target.name,
	property: "influence",
	min: 0,
	max: 1,
	step: 0.01,
};

/**
 * The table accepts all abstract meshes, so rows that need more must check for it themselves.
 * `ownSections`, for example, get their object only if `isMesh` holds, and are left out for an
 * instance. The sections stand here in the order in which they are listed.
 */
export const inspector: ObjectInspector<AbstractMesh> = {
	accepts: isAbstractMesh,
	rows: [
		{
			kind: "section",
			title: "Common",
			rows: [
				{ kind: "info", label: "Type", text: describeType },
				nameRow,
				{ kind: "switch", label: "Pickable", property: "isPickable", when: isSeen },
				{ kind: "switch", label: "Visible", property: "isVisible", when: isSeen },
			],
		},
		{
			kind: "section",
			title: "Transforms",
			rows: [
				positionRow,
				rotationRow,
				scalingRow,
				{ kind: "list", label: "Billboard Mode", property: "billboardMode", items: billboardModes },
			],
		},
		collisionsRow,
		physicsRow,
		{
			kind: "section",
			title: "Shadows",
			// Needs geometry, no splat part and at least one light in the scene. Inside,
			// `hasShadows` chooses between the component and the note, so exactly one of the two
			// is shown, while "Receive Shadows" is there in both cases.
			when: (mesh) => hasGeometry(mesh) && !isSplatPart(mesh) && getAllLights(mesh.getScene()).length > 0,
			rows: [
				{ kind: "component", component: CastShadows, when: hasShadows },
				{ kind: "info", text: () => "Cast Shadows needs a light of this scene that has shadows.", when: (mesh) => !hasShadows(mesh) },
				{ kind: "switch", label: "Receive Shadows", property: "receiveShadows" },
			],
		},
		scriptsRow,
		on((mesh) => (isMesh(mesh) ? mesh : null), ownSections),
		{
			kind: "info",
			text: (mesh) => `The material is shared with ${describeSource(mesh as InstancedMesh)}.`, // `when` has looked
			when: isInstancedMesh,
		},
		{ kind: "component", component: MaterialSlot, when: hasGeometry },
		on((mesh) => mesh.skeleton, skeletonSections),
		{
			kind: "section",
			title: "Morph Targets",
			// Without a manager, the heading would stand above an empty section. With one, the
			// rows are made from its number of targets: for 3 targets, indices 0, 1 and 2 each
			// give one influence row.
			when: (mesh) => mesh.morphTargetManager !== null,
			rows: [
				on(
					(mesh) => mesh.morphTargetManager,
					({ numTargets }) => Array.from({ length: numTargets }, (_, index) => on((manager) => manager.getTarget(index), [influenceRow])),
				),
			],
		},
		{
			kind: "section",
			title: "Misc",
			when: hasGeometry,
			rows: [
				{ kind: "switch", label: "Infinite Distance", property: "infiniteDistance" },
				{ kind: "switch", label: "Always Select As Active Mesh", property: "alwaysSelectAsActiveMesh" },
			],
		},
		{ kind: "component", component: CustomMetadataInspector },
	],
};
