import { Magnet, Move3d, Rotate3d, Scale3d } from "lucide-react";
import { type GizmoSnapPreferences, gizmoSnapMinStep, roundGizmoSnapSteps } from "../../../../tools/scene/gizmo.ts";
import { Button } from "../../../../ui/button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../../../ui/popover.tsx";
import { Switch } from "../../../../ui/switch.tsx";
import { EditorInspectorNumberField } from "../../../fields/number.tsx";
import type { Editor } from "../../../main.tsx";

const rows = [
	{ title: "Translation", icon: Move3d, step: "translationStep", enabled: "translationEnabled" },
	{ title: "Rotation (°)", icon: Rotate3d, step: "rotationStepDegrees", enabled: "rotationEnabled" },
	{ title: "Scaling", icon: Scale3d, step: "scaleStep", enabled: "scaleEnabled" },
] as const;

/** The "Snap" menu of the viewport's toolbar. The viewport's `gizmoSnap` is the one record of the settings. */
export function EditorPreviewGizmoSettings({ editor }: { editor: Editor }) {
	const preview = editor.layout?.preview;
	const snap = preview?.state.gizmoSnap;
	if (!snap) {
		return null;
	}
	const commit = (change: Partial<GizmoSnapPreferences>) => {
		preview.updateGizmoSnapPreferences(roundGizmoSnapSteps({ ...preview.state.gizmoSnap, ...change }));
	};
	// The fields edit a copy, so that a refused value never reaches the settings.
	const steps = { ...snap };
	return (
		<Popover>
			<PopoverTrigger asChild>
				<Button variant="outline" size="sm">
					<Magnet className="size-4" /> Snap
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
							<EditorInspectorNumberField
								noUndoRedo
								object={steps}
								property={step}
								step={0.01}
								min={gizmoSnapMinStep}
								onChange={(value: number) => commit({ [step]: Math.max(value, gizmoSnapMinStep) })}
							/>
						</div>
					</div>
				))}
			</PopoverContent>
		</Popover>
	);
}
