import { Camera } from "korvale";
import type { ReactNode } from "react";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { useIsSearching } from "../../../fields/search.ts";
import { getLens } from "./lens.ts";
import { CameraView, type View } from "./view.ts";

// Rows that several kinds of camera have.

const Title = ({ children }: { children: string }) => !useIsSearching() && <h3 className="px-1 font-semibold">{children}</h3>;

/**
 * Call this where rows are declared, not while drawing: each call makes a new component type,
 * which React would mount afresh.
 */
export const titleRow = (title: string): Row<Camera> => ({ kind: "component", component: () => <Title>{title}</Title> });

const millimetres = (name: string): ReactNode => (
	<>
		{name} <span className="text-muted-foreground">(mm)</span>
	</>
);

const flickerTooltip =
	'If surfaces that lie close together flicker far away, raise this, or switch on "Use Logarithmic Depth" in any material.';

export const viewSection: Row<Camera> = {
	kind: "section",
	title: "Fov",
	rows: [
		{
			kind: "pair",
			rows: [
				{ kind: "number", label: "Min Z", property: "minZ", min: 0.01, tooltip: flickerTooltip },
				{ kind: "number", label: "Max Z", property: "maxZ" },
			],
		},
		on(
			(camera) => {
				// The setters of the lens keep field of view and metadata together, so these rows
				// don't write `fov` themselves.
				const lens = getLens(camera);
				return camera.mode === Camera.ORTHOGRAPHIC_CAMERA ? null : lens;
			},
			[
				{ kind: "number", label: millimetres("Focal Length"), property: "focalLength", min: 1, max: 3600, step: 1 },
				{ kind: "number", label: millimetres("Sensor Size"), property: "sensorSize", min: 1, max: 36, step: 0.01 },
			],
		),
	],
};

const modes = [
	{ text: "Perspective", value: Camera.PERSPECTIVE_CAMERA },
	{ text: "Orthographic", value: Camera.ORTHOGRAPHIC_CAMERA },
];

export const modeSection: Row<Camera> = {
	kind: "section",
	title: "Mode",
	rows: [
		on(
			(camera) => new CameraView(camera),
			[
				{
					kind: "list",
					label: "Mode",
					property: "view",
					items: modes,
					// `camera` is the CameraView here. The stored value is the whole view:
					// switching a camera without bounds to orthographic at 800 × 600 also writes
					// left -400, right 400, top 300 and bottom -300, and undo takes all of it
					// back.
					convert: (camera) => ({ show: ({ mode }: View) => mode, store: (mode: number) => camera.withMode(mode) }),
				},
			],
		),
		on(
			(camera) => (camera.mode === Camera.ORTHOGRAPHIC_CAMERA ? camera : null),
			[
				{ kind: "number", label: "Ortho Left", property: "orthoLeft", step: 0.1 },
				{ kind: "number", label: "Ortho Right", property: "orthoRight", step: 0.1 },
				{ kind: "number", label: "Ortho Top", property: "orthoTop", step: 0.1 },
				{ kind: "number", label: "Ortho Bottom", property: "orthoBottom", step: 0.1 },
			],
		),
	],
};
