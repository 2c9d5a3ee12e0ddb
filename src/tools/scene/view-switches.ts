import type { Scene } from "korvale";
import { isAdvancedDynamicTexture } from "../guards/texture.ts";
import { listOwn } from "./contents.ts";

/** What can be left out of the viewport while one works. Games have all of it, but films and screenshots are drawn by the viewport. */
export const viewSwitches = [
	["Post-processes", "postProcessesEnabled"],
	["Textures", "texturesEnabled"],
	["Lights", "lightsEnabled"],
	["Shadows", "shadowsEnabled"],
	["Particles", "particlesEnabled"],
] as const;

export const listSwitchedOff = (scene: Scene): string[] => viewSwitches.filter(([, property]) => !scene[property]).map(([text]) => text);

/** The same, and what is hidden by other buttons: films and screenshots lack all of it. */
export const listHidden = (scene: Scene): string[] => [
	...listSwitchedOff(scene),
	...(scene.forceWireframe ? ["Surfaces (wireframe)"] : []),
	...listOwn(scene, "layers").flatMap(({ isEnabled, texture }) => (isAdvancedDynamicTexture(texture) && !isEnabled ? [texture.name] : [])),
];
