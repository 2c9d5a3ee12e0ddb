// What plug-ins count on to find files of a sort.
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
