/*
 * Builds a popover with a switch and a step field for each kind of snapping. Both send their
 * change through `commit`, which merges it into the viewport's current settings, rounds the steps
 * and hands the whole record back to the viewport. The next render reads the switches and the
 * button's highlight from there, while a step field keeps its own copy of the number.
 */
import { Magnet, Move, RotateCw, Scale3d } from "lucide-react";
import { useState } from "react";
import { type GizmoSnapPreferences, gizmoSnapMinStep, roundGizmoSnapStep, roundGizmoSnapSteps } from "../../../../tools/scene/gizmo.ts";
import { Button } from "../../../../ui/button.tsx";
import { cn } from "../../../../ui/class-names.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../../../ui/popover.tsx";
import { Switch } from "../../../../ui/switch.tsx";
import { EditorInspectorNumberField } from "../../../fields/number.tsx";
import type { Editor } from "../../../main.tsx";

/**
 * `step` and `enabled` are keys of the snap settings; `as const` keeps them literal, so that
 * `snap[enabled]` is typed as a switch and `snap[step]` as a number.
 */
const rows = [
	{ title: "Translation", icon: Move, step: "translationStep", enabled: "translationEnabled" },
	{ title: "Rotation (°)", icon: RotateCw, step: "rotationStepDegrees", enabled: "rotationEnabled" },
	{ title: "Scaling", icon: Scale3d, step: "scaleStep", enabled: "scaleEnabled" },
] as const;

/** The "Snap" menu of the viewport's toolbar. The viewport's `gizmoSnap` is the one record of the settings. */
export function EditorPreviewGizmoSettings({ editor }: { editor: Editor }) {
	const preview = editor.layout?.preview;
	const snap = preview?.state.gizmoSnap;
	if (!snap) {
		return null;
	}
	// Merges into the viewport's state at the time of the call, not into `snap` from the last
	// render, so that a change made in between isn't undone.
	const commit = (change: Partial<GizmoSnapPreferences>) => {
		preview.updateGizmoSnapPreferences(roundGizmoSnapSteps({ ...preview.state.gizmoSnap, ...change }));
	};
	const isOn = rows.some(({ enabled }) => snap[enabled]);
	return (
		<Popover modal>
			<PopoverTrigger asChild>
				<Button
					variant="ghost"
					aria-label="Snap"
					aria-description={isOn ? "On" : "Off"}
					className={cn("px-2", isOn && "bg-selection hover:bg-selection/70")}
				>
					<Magnet /> <span className="@max-xl:hidden">Snap</span>
				</Button>
			</PopoverTrigger>
			<PopoverContent align="start" side="bottom" className="flex w-80 flex-col gap-2" onCloseAutoFocus={preview.takeKeyboard}>
				{rows.map(({ title, icon: Icon, step, enabled }) => (
					<div key={step} className="flex items-center justify-between gap-4">
						<label className="flex items-center gap-2">
							<Switch checked={snap[enabled]} onCheckedChange={(checked: boolean) => commit({ [enabled]: checked })} />
							<Icon className="size-4" />
							{title}
						</label>
						<div className="w-28">
							<StepField step={step} value={snap[step]} onChange={(value) => commit({ [step]: value })} />
						</div>
					</div>
				))}
			</PopoverContent>
		</Popover>
	);
}

/** The settings are rounded to two decimals. The field edits a separate record, so that this doesn't change the text being typed. */
function StepField({ step, value, onChange }: { step: string; value: number; onChange(value: number): void }) {
	// Only the first `value` goes into the record. While 1.234 is typed, the settings get 1.23 and
	// the field still holds 1.234, until `settle` rounds it too.
	const [edited] = useState<Record<string, number>>({ [step]: value });
	return (
		<EditorInspectorNumberField
			noUndoRedo
			object={edited}
			property={step}
			step={0.01}
			min={gizmoSnapMinStep}
			onChange={onChange}
			settle={() => {
				edited[step] = roundGizmoSnapStep(edited[step]!);
			}}
		/>
	);
}
