/*
 * Hands a scene's clear color to the renderer, alpha apart, through one color object that all
 * calls share.
 */
import { Color, type WebGPURenderer } from "three/webgpu";
import type { Scene } from "../../scene/index.ts";

const color = new Color();

/** What shows where nothing is. */
export function setClearColor(renderer: WebGPURenderer, { clearColor: { r, g, b, a } }: Scene): void {
	renderer.setClearColor(color.setRGB(r, g, b), a);
}
