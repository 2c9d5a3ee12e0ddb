import type { Scene } from "../../index.ts";

export const imageSize = { width: 96, height: 72 };

/** Numbers of pixels: left, top, right, bottom. */
export type Region = [number, number, number, number];

/** A small scene that is drawn, changed in one value as a user would, and drawn again. */
export interface Case {
	name: string;
	/** Builds the scene; gives what is changed afterwards. */
	build(scene: Scene): object | Promise<object>;
	/** Either a path of a value with its new value, or a function. */
	path?: string;
	to?: unknown;
	change?(target: never, scene: Scene): void;
	region?: Region;
	/** How much the region must differ on average, of 255. */
	min?: number;
	/** For changes that must not show: how much it may differ. */
	max?: number;
}
