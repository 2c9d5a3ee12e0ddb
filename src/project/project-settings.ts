/** The settings of a project, as a new one has them. The editor window and its project file have what this list names. */
export const defaultProjectSettings = {
	compressedTextureSoftware: "PVRTexTool" as "PVRTexTool" | "Khronos KTX-Software",
	/** Compressed variants are made at export. */
	compressedTexturesEnabled: false,
	/** The viewport shows compressed variants that were made before. */
	compressedTexturesEnabledInPreview: false,
	compressedEtc2Enabled: false,
	compressedPvrtcEnabled: false,
	compressedTextureQuality: "very-fast",
};

export type ProjectSettings = typeof defaultProjectSettings;

/** Values that this version doesn't offer stay, so that saves keep them. */
export function pickProjectSettings(source: Partial<ProjectSettings>): ProjectSettings {
	const names = Object.keys(defaultProjectSettings) as (keyof ProjectSettings)[];
	return Object.fromEntries(names.map((name) => [name, source[name] ?? defaultProjectSettings[name]])) as ProjectSettings;
}
