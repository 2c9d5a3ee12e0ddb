import type { CinematicTrack } from "korvale-editor-tools";
import { defaultPipeline, lightScattering } from "../../../tools/rendering/edited-effects.ts";

/** The editor's sounds are nodes: all that a track can have has a name. */
export const nameOf = (object: object | null | undefined): string | undefined => (object as { name?: string } | null | undefined)?.name;

type TrackEffect = Pick<CinematicTrack, "defaultRenderingPipeline" | "volumetricLightScattering">;

/** The effect of the viewport's camera that a track animates; undefined for tracks that animate an object. */
export const getEffectName = ({ defaultRenderingPipeline, volumetricLightScattering }: TrackEffect): string | undefined =>
	defaultRenderingPipeline ? "Default Rendering Pipeline" : volumetricLightScattering ? "Volumetric Light Scattering" : undefined;

/** What a track animates in the edited scene. Effects can be disabled and enabled again, so this always finds the present one. */
export const findTarget = ({ node, defaultRenderingPipeline, volumetricLightScattering }: CinematicTrack): object | null =>
	(defaultRenderingPipeline ? defaultPipeline.get() : volumetricLightScattering ? lightScattering.get() : node) ?? null;

/** What a track animates, in full: "Door.rotation.y". Empty for tracks of events. */
export const describeTrack = (track: CinematicTrack): string =>
	[getEffectName(track) ?? nameOf(track.node ?? track.animationGroup ?? track.sound), track.propertyPath].filter(Boolean).join(".");
