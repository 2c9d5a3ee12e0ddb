// The command "korvale-editor-cli": generates a project's game without the editor, and uploads it.
import { resolve } from "node:path";
import { parseArgs } from "node:util";
import { reasonOf } from "../../../tools/reason.ts";
import { pack, type StepDetails, s3 } from "./index.ts";

const usage = `korvale-editor-cli pack [folder] [--optimize] [--merge-geometries] [--merge-decals] [--pvrtextool <program>]
korvale-editor-cli upload [folder]`;

const onStepChanged = (_: string, { message }: StepDetails) => console.log(message);

async function run(): Promise<void> {
	const isOff = { type: "boolean", default: false } as const;
	const { positionals, values } = parseArgs({
		allowPositionals: true,
		options: { optimize: isOff, "merge-geometries": isOff, "merge-decals": isOff, pvrtextool: { type: "string" } },
	});
	const [work, folder = "."] = positionals;
	const projectFolder = resolve(folder);
	if (work === "pack") {
		await pack(projectFolder, {
			optimize: values.optimize,
			mergeGeometries: values["merge-geometries"],
			mergeDecals: values["merge-decals"],
			pvrTexToolAbsolutePath: values.pvrtextool,
			onStepChanged,
		});
	} else if (work === "upload") {
		await s3(projectFolder, { noPack: true, onStepChanged });
	} else {
		throw new Error(`Say what to do:\n${usage}`);
	}
}

run().then(
	() => process.exit(0),
	(error) => {
		console.error(reasonOf(error));
		process.exit(1);
	},
);
