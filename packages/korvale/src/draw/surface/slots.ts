/** The textures that a surface can have, under the names that the shader knows them by. */
export const slots = [
	"base",
	"bump",
	"emissive",
	"ambient",
	"opacity",
	"lightmap",
	"metallic",
	"reflectance",
	"reflectivity",
	"smoothness",
	"detail",
	"sheen",
	"sheenRoughness",
	"iridescence",
	"iridescenceThickness",
	"thickness",
	"refraction",
	"coat",
	"coatRoughness",
	"coatBump",
	"anisotropy",
	"reflection",
] as const;

export type Slot = (typeof slots)[number];
