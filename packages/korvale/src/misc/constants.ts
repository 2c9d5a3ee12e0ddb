/** Blend modes, and kinds of numbers in textures. Files hold these numbers: never change one. */
export const Constants = {
	ALPHA_DISABLE: 0,
	ALPHA_ADD: 1,
	ALPHA_COMBINE: 2,
	ALPHA_SUBTRACT: 3,
	ALPHA_MULTIPLY: 4,
	ALPHA_MAXIMIZED: 5,
	ALPHA_ONEONE: 6,
	ALPHA_PREMULTIPLIED: 7,
	ALPHA_PREMULTIPLIED_PORTERDUFF: 8,
	ALPHA_INTERPOLATE: 9,
	ALPHA_SCREENMODE: 10,
	TEXTURETYPE_HALF_FLOAT: 2,
} as const;
