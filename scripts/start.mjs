// `npm start [-- project file]`: installs what is missing, builds what changed, opens the application.
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { isApplicationBuilt } from "./build.mjs";
import { installMissing } from "./install.mjs";
import { dropEditorOfNpm, endWithStarter, noteRunning, takeTurn } from "./starter.mjs";

const top = join(fileURLToPath(import.meta.url), "../..");

endWithStarter();
const endTurn = await takeTurn(join(top, "build/.starting"));
await installMissing();
const isRunning = noteRunning(join(top, "build/.running"));
if (!isApplicationBuilt()) {
	if (isRunning) {
		// What its windows haven't loaded yet would no longer fit.
		console.log("The editor is running, so it isn't built anew. End it and start it again for the newest version.");
	} else if (spawnSync(process.execPath, [join(top, "scripts/build.mjs")], { stdio: "inherit" }).status !== 0) {
		// A separate process, whose memory is freed before the application starts.
		process.exit(1);
	}
}
endTurn();
dropEditorOfNpm();

// npm changes the working folder, but files on the command line are relative to the user's.
process.chdir(process.env.INIT_CWD ?? process.cwd());
process.argv[1] = join(top, "build/main/index.js");
await import(pathToFileURL(process.argv[1]).href);
