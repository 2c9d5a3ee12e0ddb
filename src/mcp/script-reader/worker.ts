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
 * Runs a script of a project to find out which properties it exposes, without access to files or network: see read.ts. Nothing
 * can be loaded there, so the build bundles this file and the engine into one.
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
		const known = provided[name.split("/")[0]!]; // `split` returns at least one part
		if (!known) {
			missing.add(`"${name}"`);
		}
		// The object that a script gets in a game. Its members are found through the prototype.
		return known ?? Object.create(createMock());
	};
	try {
		return { output: extractProperties(code, path, require) };
	} catch (error) {
		const lack = missing.size > 0 ? ` It asks for ${[...missing].join(", ")}, which it can't have while its properties are read.` : "";
		return { output: null, problem: reasonOf(error) + lack };
	}
}

// Packages that also run in Node look for these.
Object.assign(globalThis, { global: globalThis, process: { env: {} } });

addEventListener("message", ({ data }: MessageEvent<CompiledScript>) => postMessage(read(data)));
