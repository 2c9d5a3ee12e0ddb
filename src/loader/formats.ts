import { SceneLoader } from "korvale";
import "korvale-loaders";
import { createAssimpJSLoader } from "./assimp/loader.ts";

/**
 * Makes all formats of models readable, in the page and in workers. A new one has a folder of its own and a line here; what can be
 * read is then imported, dropped, shown small and converted like any model.
 */
export function registerFormats(convert: Parameters<typeof createAssimpJSLoader>[0]): void {
	// The engine's own readers stand first: the converter also takes over a format that one of them knows.
	SceneLoader.RegisterPlugin(createAssimpJSLoader(convert));
}
