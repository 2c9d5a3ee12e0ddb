/*
 * Renders the menu that adds tracks to a cinematic: four plain kinds, then submenus with presets
 * for two rendering effects. A preset is a text with an optional property path. Choosing one
 * merges that path into the options that name the effect, and passes both to `addPropertyTrack`.
 */
import { Fragment, type ReactElement } from "react";
import { lightScattering } from "../../../tools/rendering/edited-effects.ts";
import {
	DropdownMenu,
	DropdownMenuContent,
	DropdownMenuItem,
	DropdownMenuSeparator,
	DropdownMenuSub,
	DropdownMenuSubContent,
	DropdownMenuSubTrigger,
	DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { addPropertyTrack, addTrack, type PropertyTrackOptions } from "./edits/tracks.ts";
import type { CinematicSession } from "./session.ts";
import { findTarget } from "./target.ts";

/** A line of a submenu, with the property that it animates. */
type Preset = [text: string, path?: string];

/**
 * Each inner array is a section, with a separator between sections. "Custom" has no path, so its
 * track is added without one, and it stays enabled even if the effect has no target.
 */
const pipelinePresets: Preset[][] = [
	[
		["Exposure", "imageProcessing.exposure"],
		["Contrast", "imageProcessing.contrast"],
	],
	[
		["Depth-of-field Focus Distance", "depthOfField.focusDistance"],
		["Depth-of-field F-Stop", "depthOfField.fStop"],
		["Depth-of-field Lens Size", "depthOfField.lensSize"],
		["Depth-of-field Focal Length", "depthOfField.focalLength"],
	],
	[["Custom"]],
];

/**
 * A function, since the last line depends on the effect's present setting. It is read anew with
 * each rendering of the menu.
 */
const getScatteringPresets = (): Preset[][] => [
	[
		["Exposure", "exposure"],
		["Weight", "weight"],
		["Decay", "decay"],
		["Density", "density"],
		...(lightScattering.get()?.useCustomMeshPosition ? [["Custom Mesh Position", "customMeshPosition"] as Preset] : []),
	],
];

/** A menu below the button that it is given. */
export function CinematicEditorTrackAdd({ session, children }: { session: CinematicSession; children: ReactElement }) {
	// The same options decide whether a target exists and which track is added: "Contrast" passes
	// `defaultRenderingPipeline: true` with `propertyPath: "imageProcessing.contrast"`. A group
	// needs at least one preset, and its first text must be unique among the groups, because it
	// serves as the key.
	const presets = (title: string, groups: Preset[][], options: PropertyTrackOptions) => (
		<DropdownMenuSub>
			<DropdownMenuSubTrigger>{title}</DropdownMenuSubTrigger>
			<DropdownMenuSubContent>
				{groups.map((group, index) => (
					<Fragment key={group[0]![0]}>
						{index > 0 && <DropdownMenuSeparator />}
						{group.map(([text, path]) => (
							<DropdownMenuItem
								key={text}
								disabled={path !== undefined && !findTarget(options)}
								onSelect={() => addPropertyTrack(session, { ...options, ...(path && { propertyPath: path }) })}
							>
								{text}
							</DropdownMenuItem>
						))}
					</Fragment>
				))}
			</DropdownMenuSubContent>
		</DropdownMenuSub>
	);
	// A plain property track gets no options, while the other three kinds start with an empty list
	// of their own.
	return (
		<DropdownMenu>
			<DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
			<DropdownMenuContent>
				<DropdownMenuItem onSelect={() => addPropertyTrack(session)}>Property Track</DropdownMenuItem>
				<DropdownMenuItem onSelect={() => addTrack(session, { animationGroups: [] })}>Animation Group Track</DropdownMenuItem>
				<DropdownMenuItem onSelect={() => addTrack(session, { sounds: [] })}>Sound Track</DropdownMenuItem>
				<DropdownMenuItem onSelect={() => addTrack(session, { keyFrameEvents: [] })}>Event Track</DropdownMenuItem>
				<DropdownMenuSeparator />
				{presets("Default Rendering Pipeline", pipelinePresets, { defaultRenderingPipeline: true })}
				{presets("Volumetric Light Scattering", getScatteringPresets(), { volumetricLightScattering: true })}
			</DropdownMenuContent>
		</DropdownMenu>
	);
}
