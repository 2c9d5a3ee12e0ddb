/*
 * Drives the preview panel by commands: gizmos, focus, the active camera, screenshots and playing.
 * The entries reach the panel through the editor's layout when they run, so they act on the scene
 * it has at that moment.
 */
import { isPlaying } from "../../tools/activity.ts";
import { screenshotSizes } from "../../tools/commands/preview.ts";
import { saveSceneScreenshot } from "../../tools/scene/screenshot.ts";
import { toast } from "../../ui/toaster.tsx";
import type { Command } from "../commands.ts";

/**
 * One command for each size; a width of 800 and a height of 600 give the id "screenshot-800x600".
 */
const screenshots = screenshotSizes.map(({ width, height }): [string, Command] => [
	`screenshot-${width}x${height}`,
	{
		// The edited scene isn't drawn while a game runs.
		isEnabled: () => !isPlaying(),
		run: ({ layout: { preview } }) => preview.scene && saveSceneScreenshot(preview.scene, { width, height }),
	},
]);

export const commands: Record<string, Command> = {
	"gizmo-position": { run: ({ layout }) => layout.preview.setActiveGizmo("position") },
	"gizmo-rotation": { run: ({ layout }) => layout.preview.setActiveGizmo("rotation") },
	"gizmo-scaling": { run: ({ layout }) => layout.preview.setActiveGizmo("scaling") },
	"focus-selection": { run: ({ layout }) => layout.preview.focusObject() },
	"edit-camera": {
		run: ({ layout }) => {
			const { inspector, preview } = layout;
			// Without a shown scene or an active camera, the inspector is given null.
			inspector.setEditedObject(preview.shownScene?.activeCamera ?? null);
			inspector.showTab("entity");
			layout.selectTab("inspector");
		},
	},
	...Object.fromEntries(screenshots),
	"play-scene": {
		run: ({ layout }) => {
			const { playEnabled, playDisabledReason } = layout.preview.state;
			// While a game plays, the command goes on even if playEnabled is false.
			if (!playEnabled && !isPlaying()) {
				toast.warning(playDisabledReason, { id: "play-scene" });
				return;
			}
			// The panel may be hidden when the keys are used.
			layout.selectTab("preview");
			return layout.preview.play?.triggerPlayScene();
		},
	},
};
