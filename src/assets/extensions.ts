// The lists that plug-ins import. The editor itself asks index.ts: a new kind of asset joins there.
import { SceneLoader } from "korvale";
import "../loader/readers.ts";

export const assetsImageExtensions = [".png", ".webp", ".jpg", ".bmp", ".jpeg"];
export const assetsAudioExtensions = [".mp3", ".wav", ".wave", ".ogg"];
export const assetsVideoExtensions = [".mp4", ".webm", ".ogg"];
export const assetsModelExtensions = SceneLoader.GetExtensions();

export const assetsAllSupportedExtensions = [
	...assetsImageExtensions,
	...assetsAudioExtensions,
	...assetsVideoExtensions,
	...assetsModelExtensions,
];
