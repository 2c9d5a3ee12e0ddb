/*
 * Shows the viewport's options as a menu of check marks: helpers, scene switches, fixed dimensions
 * and render scaling. The marks are read from the preview and its scene and engine on each render.
 * A click runs the entry's action, waits for it and then forces a render, so the menu shows the
 * result while it stays open. The button itself is coloured and titled when something in the scene
 * is switched off.
 */
import type { Scene } from "korvale";
import { Settings2 } from "lucide-react";
import { listSwitchedOff, viewSwitches } from "../../../../tools/scene/view-switches.ts";
import { Button } from "../../../../ui/button.tsx";
import {
	DropdownMenu,
	DropdownMenuCheckboxItem,
	DropdownMenuContent,
	DropdownMenuLabel,
	DropdownMenuSeparator,
	DropdownMenuTrigger,
} from "../../../../ui/dropdown-menu.tsx";
import type { Editor } from "../../../main.tsx";
import type { FixedDimensions } from "../fixed-dimensions.ts";

const dimensions: [text: string, value: FixedDimensions][] = [
	["720p", "720p"],
	["1080p", "1080p"],
	["4K (UHD)", "4k"],
	["Fit", "fit"],
];

/**
 * The type takes the second element of the entries in viewSwitches, so that list decides which
 * properties may be passed. They have to be booleans, since the value is negated.
 */
function toggleSceneSwitch(scene: Scene, property: (typeof viewSwitches)[number][1]) {
	scene[property] = !scene[property];
	if (property === "shadowsEnabled") {
		// Takes over the new value of the shadows, so both are equal after the click whatever they
		// were before.
		scene.renderTargetsEnabled = scene.shadowsEnabled;
	}
}

/** Each level with the factor by which the resolution is lower than that of the screen. */
function getScalingLevels(): [text: string, level: number][] {
	// Read on each call, so a window moved to another screen gets the right default at the next
	// render. A ratio of 1.25 gives "Default (125%)" with level 0.8; at a ratio of 1 the default
	// equals "100%" and both are checked.
	const ratio = window.devicePixelRatio;
	return [
		["50%", 2],
		["100%", 1],
		["200%", 0.5],
		[`Default (${(ratio * 100).toFixed(0)}%)`, 1 / ratio],
	];
}

export function OptionsMenu({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	const { scene, engine, axis, icons } = preview;
	// Collected anew on each render. An empty list, also without a scene, leaves the button
	// without title and colour.
	const hidden = scene ? listSwitchedOff(scene) : [];
	const item = (text: string, isChecked: boolean | undefined, run: () => unknown) => (
		<DropdownMenuCheckboxItem
			key={text}
			checked={isChecked ?? false}
			// The menu stays open, since users try several of these in a row.
			onSelect={(event: Event) => event.preventDefault()}
			onCheckedChange={async () => {
				// An action may return a promise, as starting a helper can. Rendering before it
				// settles could still show the old check mark. If it rejects, the render below is
				// skipped.
				await run();
				preview.forceUpdate();
			}}
		>
			{text}
		</DropdownMenuCheckboxItem>
	);
	// takeKeyboard is handed over as a bare function and runs when the menu closes and would
	// otherwise return the focus to its button.
	return (
		<DropdownMenu>
			<DropdownMenuTrigger asChild>
				<Button
					variant="ghost"
					size="icon"
					aria-label="Options"
					title={hidden.length > 0 ? `Switched off: ${hidden.join(", ")}` : undefined}
					className={hidden.length > 0 ? "text-primary" : undefined}
				>
					<Settings2 />
				</Button>
			</DropdownMenuTrigger>
			<DropdownMenuContent align="end" onCloseAutoFocus={preview.takeKeyboard}>
				<DropdownMenuLabel>Options</DropdownMenuLabel>
				<DropdownMenuSeparator />
				{item("Axis Helper", axis?.enabled, () => (axis?.enabled ? axis.stop() : axis?.start()))}
				{item("Icons Helper", icons?.enabled, () => (icons?.enabled ? icons.stop() : icons?.start()))}
				<DropdownMenuSeparator />
				{viewSwitches.map(([text, property]) =>
					item(`${text} enabled`, scene?.[property], () => scene && toggleSceneSwitch(scene, property)),
				)}
				<DropdownMenuSeparator />
				<DropdownMenuLabel>Dimensions</DropdownMenuLabel>
				<DropdownMenuSeparator />
				{dimensions.map(([text, value]) => item(text, preview.state.fixedDimensions === value, () => preview.setFixedDimensions(value)))}
				<DropdownMenuSeparator />
				<DropdownMenuLabel>Scaling</DropdownMenuLabel>
				<DropdownMenuSeparator />
				{getScalingLevels().map(([text, level]) =>
					item(text, engine?.hardwareScalingLevel === level, () => {
						if (engine) {
							engine.hardwareScalingLevel = level;
						}
					}),
				)}
			</DropdownMenuContent>
		</DropdownMenu>
	);
}
