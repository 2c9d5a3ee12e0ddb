/** Kind of texture map → suffixes of file names. */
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

const imageExtensions = /\.(png|jpe?g|webp|bmp)$/i;

/** Normal maps for DirectX have an inverted green channel. */
export const isDirectXRelief = (path: string) => /_(normal|nor_)dx[._]/i.test(path);

/** Removes the asset's own name, which says nothing about the kind of map: "rusty_metal_02_diff.jpg" is not a metallic map. */
function removeOwnName(path: string, ownNames: readonly string[]): string {
	const longestFirst = [...ownNames].sort((a, b) => b.length - a.length);
	const remove = (part: string) => {
		const own = longestFirst.find((name) => part.toLowerCase().startsWith(name.toLowerCase()));
		return own ? part.slice(own.length) : part;
	};
	return path.split("/").map(remove).join("/");
}

/**
 * Finds the file for each kind of map. The shortest name wins, because others are variants. `ownNames`: names of the asset with
 * which its files may begin.
 */
export function classifyTextures(files: readonly string[], ownNames: readonly string[]): TextureMaps {
	const found = Object.entries(markers).flatMap(([kind, suffixes]) => {
		const isOfKind = (path: string) => suffixes.some((suffix) => new RegExp(`${suffix}[._]`, "i").test(removeOwnName(path, ownNames)));
		const [first, ...others] = files.filter((path) => imageExtensions.test(path) && isOfKind(path));
		return first === undefined ? [] : [[kind, others.reduce((best, path) => (path.length < best.length ? path : best), first)]];
	});
	return Object.fromEntries(found);
}
