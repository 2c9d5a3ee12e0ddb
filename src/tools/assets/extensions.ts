/**
 * Sorts the file extensions of assets by kind, in lower case and with the dot; ".ogg" counts as
 * both audio and video.
 */
export const assetsImageExtensions = [".png", ".webp", ".jpg", ".bmp", ".jpeg"];
export const assetsAudioExtensions = [".mp3", ".wav", ".wave", ".ogg"];
export const assetsVideoExtensions = [".mp4", ".webm", ".ogg"];
export const assetsModelExtensions = [".gltf", ".glb", ".obj", ".korvale", ".stl", ".3ds", ".fbx"];

/**
 * Holds ".ogg" twice, as two of the lists name it.
 */
export const assetsAllSupportedExtensions = [
	...assetsImageExtensions,
	...assetsAudioExtensions,
	...assetsVideoExtensions,
	...assetsModelExtensions,
];
