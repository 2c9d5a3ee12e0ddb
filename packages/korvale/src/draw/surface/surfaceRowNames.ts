import { type Slot, slots } from "./slots.ts";

// The rows of a surface in the table. Code that only counts them needs no GPU.

/** Two rows for each texture: its UV transform, and its strength. */
export type SlotRow = `${Slot}U` | `${Slot}V`;

export const surfaceRowNames = [
	/** Colour, alpha. */
	"color",
	/** Emissive colour; alpha below which nothing is drawn. */
	"emissive",
	/** Factor of the scene's ambient light; strength of the ambient texture. */
	"ambient",
	/** Metallic, roughness, strength of reflections on dielectrics, sharpness of highlights. */
	"surface",
	/** Colour and strength of highlights. */
	"specular",
	/** Colour and strength of what is reflected. */
	"reflection",
	/** Cosine and sine of the environment map's rotation, -1 when it is mirrored, index of its roughest mip level. */
	"environmentRotation",
	/** Strength of lights, how much the ambient texture darkens them, depth at which the tint is reached. */
	"lighting",
	/** Signs of the normal map's x and y, its strength, depth for parallax. */
	"bump",
	/** Detail texture: strength of colour, normal, roughness. */
	"detail",
	/** Colour, roughness. */
	"sheen",
	/** Strength, index of refraction, lowest and highest thickness. */
	"iridescence",
	/** Colour of what comes through; strength of refraction. */
	"tint",
	/** Strength of translucency, index of refraction, lowest and highest thickness. */
	"inside",
	/** Strength and roughness of the clear coat; strength of its normal map, sign of its y. */
	"coat",
	/** Direction and strength of anisotropy. */
	"anisotropy",
	/** Exposure, contrast, tone mapping (-1 none), dithering. */
	"processing",
	/** Colour and width of the triangles' edges. */
	"edges",
	...(slots.flatMap((slot) => [`${slot}U`, `${slot}V`]) as SlotRow[]),
] as const;

export type SurfaceRow = (typeof surfaceRowNames)[number];
