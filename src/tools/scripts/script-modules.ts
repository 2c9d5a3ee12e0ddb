import { createRequire } from "node:module";
import { createMock, type Require } from "./extract-properties.ts";

/** What the bundler leaves to the editor, which a script gets here as well. */
const provided: Record<string, () => Promise<unknown>> = {
	korvale: () => import("korvale"),
	"korvale-addons": () => import("korvale-addons"),
	"korvale-editor-tools": () => import("korvale-editor-tools"),
	"korvale-gui": () => import("korvale-gui"),
	"korvale-loaders": () => import("korvale-loaders"),
	"korvale-materials": () => import("korvale-materials"),
};

/** What a compiled script gets for the names that it asks for. Those above are loaded beforehand. */
export async function prepareRequire(code: string, path: string): Promise<Require> {
	const loaded = new Map<string, unknown>();
	for (const [name, load] of Object.entries(provided)) {
		if (code.includes(`require("${name}`)) {
			loaded.set(name, await load());
		}
	}
	const requireOther = createRequire(path);
	return (name) => {
		const known = loaded.get(name.split("/")[0]!);
		if (known) {
			return known;
		}
		try {
			return requireOther(name);
		} catch {
			// It exists in the editor's window, or in a game. Its members are found through the prototype.
			return Object.create(createMock());
		}
	};
}
