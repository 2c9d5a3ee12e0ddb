/** What a file of a texture set shows, by the ending of its name. */
const markers = {
	albedo: ["_color", "_diffuse", "_diff"],
	normal: ["_normalgl", "_normaldx", "_nor_gl", "_nor_dx"],
	ao: ["_ambientocclusion", "_ao"],
	roughness: ["_roughness", "_rough"],
	metallic: ["_metalness", "_metallic", "_metal"],
	arm: ["_arm"],
	emissive: ["_emissive", "_emit"],
	opacity: ["_opacity"],
	displacement: ["_displacement", "_disp"],
} as const;

export type TextureMaps = Partial<Record<keyof typeof markers, string>>;

const pictures = /\.(png|jpe?g|webp|bmp)$/i;

/** The shortest name of each kind: others are variants. */
export function classifyTextures(files: readonly string[]): TextureMaps {
	const found = Object.entries(markers).flatMap(([kind, endings]) => {
		const isOfKind = (path: string) => endings.some((ending) => new RegExp(`${ending}[._]`, "i").test(path));
		const [first, ...others] = files.filter((path) => pictures.test(path) && isOfKind(path));
		return first === undefined ? [] : [[kind, others.reduce((best, path) => (path.length < best.length ? path : best), first)]];
	});
	return Object.fromEntries(found);
}
