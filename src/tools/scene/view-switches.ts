import type { Scene } from "korvale";

/** What can be left out of the viewport while one works. Games have all of it, but films and screenshots are drawn by the viewport. */
export const viewSwitches = [
	["Post-processes", "postProcessesEnabled"],
	["Textures", "texturesEnabled"],
	["Lights", "lightsEnabled"],
	["Shadows", "shadowsEnabled"],
	["Particles", "particlesEnabled"],
] as const;

export const listSwitchedOff = (scene: Scene): string[] => viewSwitches.filter(([, property]) => !scene[property]).map(([text]) => text);
