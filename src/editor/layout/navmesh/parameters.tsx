/*
 * Shows the settings of a navmesh folder as a table of rows, and below them the button that
 * rebuilds the mesh. The rows only describe which property each field edits; Rows draws them on
 * the configuration of the editor object that is passed in. The button starts the update on that
 * same object, and while progress is handed in from outside, it is disabled and shows that
 * progress instead of its text.
 */
import type { NavigationParameters } from "korvale-addons";
import { getObjectPath } from "../../../tools/scene/object-path.ts";
import { Button } from "../../../ui/button.tsx";
import { DisabledReason } from "../../../ui/disabled-reason.tsx";
import { GridSpinner } from "../../../ui/spinner.tsx";
import type { EditorWindow } from "../../editor-window.ts";
import type { SceneEntity } from "../../fields/entity.tsx";
import { aside, on, type Row } from "../../fields/row-kinds.ts";
import { Rows } from "../../fields/rows.tsx";
import { lookForUnsavedWork } from "../../unsaved-work.ts";
import type { NavMeshConfiguration } from "./configuration.ts";
import type NavMeshEditor from "./editor.tsx";
import type { GenerationProgress } from "./generate/generate-nav-mesh.ts";

/**
 * Spread first in a row, so that what the row says itself wins: Cell Size replaces the minimum of
 * 0.1 by 10 but keeps the step of 0.1. Without "as const", the kind would widen to string and no
 * longer select a kind of row.
 */
const positive = { kind: "number", min: 0.1, step: 0.1 } as const;

/** Recast's defaults, where a folder says nothing. */
const defaults = { walkableSlopeAngle: 60, walkableClimb: 2 };

/**
 * The function given to "on" picks the part of the configuration that its rows belong to: "cs" is
 * a property of navMeshParameters, "remove" one of isolatedAreas, while "useLowestLods" is on the
 * configuration itself. A property that moves to another part must move to that group here, too.
 * The reference node is stored as its path and not as the object; clearing the field stores null.
 */
const parameterRows: Row<NavMeshConfiguration>[] = [
	{
		kind: "section",
		title: "Parameters",
		rows: [
			on(
				({ navMeshParameters }): NavigationParameters => navMeshParameters,
				[
					{ ...positive, label: "Cell Size", property: "cs", min: 10 },
					{ ...positive, label: "Cell Height", property: "ch" },
					{
						...positive,
						label: "Walkable Height",
						property: "walkableHeight",
						tooltip: "The character's height: this many times the cell height.",
					},
					{
						...positive,
						label: "Walkable Radius",
						property: "walkableRadius",
						tooltip: "The character's distance from walls: this many times the cell size.",
					},
					{
						...positive,
						label: "Walkable Slope Angle",
						property: "walkableSlopeAngle",
						max: 90,
						fallback: defaults.walkableSlopeAngle,
					},
					{
						...positive,
						label: "Walkable Climb",
						property: "walkableClimb",
						fallback: defaults.walkableClimb,
						tooltip:
							"The highest step: this many times the cell height. Ramps need it, too: over the length of a cell they must not rise higher than that.",
					},
				],
			),
			{ kind: "switch", label: "Use Lowest LODs", property: "useLowestLods" },
			on(
				({ isolatedAreas }) => isolatedAreas,
				[
					{ kind: "switch", label: "Remove Isolated Areas", property: "remove" },
					{
						kind: "number",
						label: "Minimum Area",
						property: "minimumArea",
						min: 0,
						step: 1000,
						tooltip:
							"Isolated areas with a smaller surface are removed, the largest one is always kept. In squared scene units: 200000 is 20 m² in centimeters.",
					},
					{
						kind: "entity",
						label: "Reference Node",
						property: "referenceNodeId",
						type: "node",
						noUndoRedo: true,
						settle: lookForUnsavedWork,
						scene: (_, editor) => editor.layout.preview.scene!, // the tab is opened from its window
						convert: { show: (path) => path, store: (node: SceneEntity | null) => node && getObjectPath(node) },
						tooltip: "When set, only the walkable area found under this node is kept, whatever the minimum area.",
					},
				],
			),
		],
	},
];

export interface NavMeshEditorInspectorProps {
	editor: EditorWindow;
	navMeshEditor: NavMeshEditor;
	/**
	 * Null when nothing is being generated. Any other value disables the button, so that a second
	 * click can't start another update meanwhile.
	 */
	generationProgress: GenerationProgress | null;
}

export function NavMeshEditorInspector({ editor, navMeshEditor, generationProgress }: NavMeshEditorInspectorProps) {
	// Used twice below: as the explanation around the button and as a reason to disable it. Null
	// means that nothing stands in the way.
	const { disabledReason } = navMeshEditor;
	return (
		<>
			<Rows rows={aside(parameterRows, navMeshEditor.source)} object={navMeshEditor.configuration} editor={editor} />
			{/* Always visible, however far the panel is scrolled, since it is the next step after every change. */}
			<div className="sticky -bottom-2 -mb-2 bg-card pt-1 pb-2">
				<DisabledReason disabledReason={disabledReason}>
					<Button
						variant="secondary"
						className="relative w-full overflow-hidden"
						disabled={generationProgress !== null || disabledReason !== null}
						onClick={() => navMeshEditor.updateNavMesh()}
					>
						{generationProgress ? <Progress {...generationProgress} /> : "Rebuild NavMesh"}
					</Button>
				</DisabledReason>
			</div>
		</>
	);
}

/**
 * Expects a fraction from 0 to 1. The text is rounded but the bar isn't: 0.375 reads "38%" above a
 * bar that is 37.5% wide.
 */
function Progress({ label, progress }: GenerationProgress) {
	return (
		<>
			<GridSpinner width={16} height={16} />
			{`${label}... ${Math.round(progress * 100)}%`}
			<span className="absolute bottom-0 left-0 h-0.5 bg-primary" style={{ width: `${progress * 100}%` }} />
		</>
	);
}
