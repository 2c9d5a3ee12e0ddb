// The command "korvale-editor-cli": generates a project's game without the editor, and uploads it.
import { reasonOf } from "../../../tools/reason.ts";
import { readCommandLine, readStorageVariables, usage } from "./command-line.ts";
import { pack, type StepDetails, s3 } from "./index.ts";
import { refreshGame } from "./refresh.ts";

const onStepChanged = (_: string, { message }: StepDetails) => console.log(message);

async function run(): Promise<void> {
	const { work, projectFolder, values } = readCommandLine(process.argv.slice(2));
	if (work === "help") {
		console.log(usage);
	} else if (work === "pack") {
		await pack(projectFolder, {
			optimize: values.optimize,
			mergeGeometries: values["merge-geometries"],
			mergeDecals: values["merge-decals"],
			pvrTexToolAbsolutePath: values.pvrtextool,
			onStepChanged,
		});
	} else if (work === "refresh") {
		await refreshGame(projectFolder);
	} else {
		// What lies there may show edits that were undone since, or scenes that are kept out of the game.
		await s3(projectFolder, { onStepChanged, ...readStorageVariables(projectFolder, process.env) });
	}
}

run().then(
	() => process.exit(0),
	(error) => {
		console.error(reasonOf(error));
		process.exit(1);
	},
);
