/*
 * Turns the command's arguments into a work, an absolute folder and option values, and takes
 * storage options from variables if the project has no .env file. Parsing throws at the first
 * thing that is wrong, and the exported reader adds the usage to that message. Nothing here prints
 * or exits; that is left to the caller.
 */
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { readUploadOptions, type UploadOptions } from "korvale-editor-cli/upload";
import { reasonOf } from "../../../tools/reason.ts";

export const usage = `korvale-editor-cli pack [folder]      Generates the game of the project in this folder, or in the current one.
  --optimize                          Images also get smaller and compressed copies.
  --merge-geometries                  All geometries of a scene lie in one file.
  --merge-decals                      Decals with the same material become one mesh.
  --pvrtextool <program>              Compresses textures.
korvale-editor-cli refresh [folder]   Generates what has changed since, before the game starts or is built.
korvale-editor-cli upload [folder]    Generates the game, and puts it into the storage that the project's .env file names.`;

/** Build servers have secrets as variables, and no .env file. */
export const readStorageVariables = (projectFolder: string, variables: NodeJS.ProcessEnv): UploadOptions =>
	existsSync(join(projectFolder, ".env")) ? {} : readUploadOptions(variables);

function parse(args: string[]) {
	// The default makes a switch that wasn't given false instead of undefined.
	const isOff = { type: "boolean", default: false } as const;
	const { positionals, values } = parseArgs({
		args,
		allowPositionals: true,
		options: {
			optimize: isOff,
			"merge-geometries": isOff,
			"merge-decals": isOff,
			pvrtextool: { type: "string" },
			help: { ...isOff, short: "h" },
		},
	});
	// "pack one two" gives the work "pack", the folder "one" and the others ["two"]; without a
	// folder, "." resolves to the current one.
	const [work, folder = ".", ...others] = positionals;
	// Help goes before the checks, so that "--help" works without a command or with an unknown
	// one. Its folder is empty and names no project.
	if (values.help) {
		return { work: "help", projectFolder: "", values } as const;
	}
	// These comparisons also narrow the type of the work, so a new command has to be added here
	// before callers can branch on it.
	if (work !== "pack" && work !== "refresh" && work !== "upload") {
		throw new Error(work === undefined ? "No command was given." : `Unknown command "${work}".`);
	}
	if (others.length > 0) {
		throw new Error(`Only one folder can be given: "${others[0]}" is too many.`);
	}
	return { work, projectFolder: resolve(folder), values } as const;
}

/** The parsed arguments. Wrong ones end the program with its usage. */
export function readCommandLine(args: string[]) {
	try {
		return parse(args);
	} catch (error) {
		// Node.js appends advice about "--" that would only confuse here.
		throw new Error(`${reasonOf(error).replace(/ To specify a positional .*/s, "")}\n\n${usage}`);
	}
}
