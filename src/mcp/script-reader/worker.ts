import * as korvale from "korvale";
import * as addons from "korvale-addons";
import * as tools from "korvale-editor-tools";
import * as gui from "korvale-gui";
import * as loaders from "korvale-loaders";
import * as materials from "korvale-materials";
import { reasonOf } from "../../tools/reason.ts";
import { createMock, extractProperties } from "../../tools/scripts/extract-properties.ts";
import type { ShownProperties } from "../../tools/scripts/read-properties.ts";

/*
 * Runs a script of a project to learn which properties it shows, where there are neither files nor network: see read.ts. Nothing
 * can be loaded there either, so the build makes one file of this and the engine.
 */

const provided: Readonly<Record<string, unknown>> = {
	korvale,
	"korvale-addons": addons,
	"korvale-editor-tools": tools,
	"korvale-gui": gui,
	"korvale-loaders": loaders,
	"korvale-materials": materials,
};

export interface CompiledScript {
	code: string;
	path: string;
}

function read({ code, path }: CompiledScript): ShownProperties {
	const missing = new Set<string>();
	const require = (name: string) => {
		const known = provided[name.split("/")[0]!]; // a split text has one part at least
		if (!known) {
			missing.add(`"${name}"`);
		}
		// It exists in a game. Its members are found through the prototype.
		return known ?? Object.create(createMock());
	};
	try {
		return { output: extractProperties(code, path, require) };
	} catch (error) {
		const lack = missing.size > 0 ? ` It asks for ${[...missing].join(", ")}, which it can't have while its properties are read.` : "";
		return { output: null, problem: reasonOf(error) + lack };
	}
}

// Packages that run in Node too look for these.
Object.assign(globalThis, { global: globalThis, process: { env: {} } });

addEventListener("message", ({ data }: MessageEvent<CompiledScript>) => postMessage(read(data)));
