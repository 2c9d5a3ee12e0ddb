import { SceneLoader } from "korvale";
import "korvale-loaders";
import { createAssimpJSLoader } from "./assimp/loader.ts";

/**
 * Registers all model formats, in the page and in workers. A new one gets a folder of its own and a line here. It can then be
 * imported, dropped, shown as a thumbnail and converted like any other model.
 */
export function registerFormats(convert: Parameters<typeof createAssimpJSLoader>[0]): void {
	// The engine's own readers come first, because the converter also accepts formats that they know.
	SceneLoader.RegisterPlugin(createAssimpJSLoader(convert));
}
