import { type Slot, slots } from "./slots.ts";

// What the table of surfaces holds of each. Whoever only counts the rows needs no graphics card.

/** Two rows for each picture: how texture coordinates become those of the picture, and its strength. */
export type SlotRow = `${Slot}U` | `${Slot}V`;

export const surfaceRowNames = [
	/** Colour, alpha. */
	"color",
	/** Light of its own; alpha below which nothing is drawn. */
	"emissive",
	/** Colour that answers the scene's ambient light; strength of the ambient texture. */
	"ambient",
	/** Metallic, roughness, strength of reflections on what is no metal, sharpness of highlights. */
	"surface",
	/** Colour and strength of highlights. */
	"specular",
	/** Colour and strength of what is reflected. */
	"reflection",
	/** Cosine and sine of the surroundings' turn, -1 when they are mirrored, number of their roughest picture. */
	"environmentRotation",
	/** Strength of lamps, how much the ambient texture darkens them, depth at which the tint is reached. */
	"lighting",
	/** Signs of the bump's x and y, its strength, depth for parallax. */
	"bump",
	/** Fine grain: colour, bump, roughness. */
	"detail",
	/** Colour, roughness. */
	"sheen",
	/** Strength, index of refraction, lowest and highest thickness. */
	"iridescence",
	/** Colour of what shines through; strength of refraction. */
	"tint",
	/** Strength of translucency, index of refraction, lowest and highest thickness. */
	"inside",
	/** Strength and roughness of the varnish; strength of its bumps, sign of their y. */
	"coat",
	/** Direction and strength of the grain. */
	"anisotropy",
	/** Exposure, contrast, tone mapping (-1 none), dithering. */
	"processing",
	/** Colour and width of the triangles' edges. */
	"edges",
	...(slots.flatMap((slot) => [`${slot}U`, `${slot}V`]) as SlotRow[]),
] as const;

export type SurfaceRow = (typeof surfaceRowNames)[number];
