/*
 * Makes an upright rectangle from a single grid cell, centred on the origin.
 */
import type { VertexData } from "../vertexData.ts";
import { buildGrid, orient } from "./surface.ts";

export interface PlaneOptions {
	size?: number;
	width?: number;
	height?: number;
	sideOrientation?: number;
}

/** Stands upright and faces -z, where a new camera stands. */
export function CreatePlaneVertexData(options: PlaneOptions = {}): VertexData {
	// Defaults are resolved from left to right, so `size` must come before the two that use it.
	const { size = 1, width = size, height = size } = options;
	const data = buildGrid(1, 1, (u, v, writer) => writer.add((u - 0.5) * width, (v - 0.5) * height, 0, 0, 0, -1, u, v));
	return orient(data, options.sideOrientation);
}
