// `npm run dev [-- project file]`: runs the application with developer tools. After changes of the source code, pages reload, and
// the main process restarts.
import { spawn, spawnSync } from "node:child_process";
import { watch } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { installMissing } from "./install.mjs";

const top = join(fileURLToPath(import.meta.url), "../..");
const restartCode = 75;

await installMissing();
const builder = join(top, "scripts/build.mjs");
if (spawnSync(process.execPath, [builder], { stdio: "inherit" }).status !== 0) {
	process.exit(1);
}

let isBuilding = false;
let hasChanged = false;
function build() {
	if (isBuilding) {
		hasChanged = true;
		return;
	}
	isBuilding = true;
	hasChanged = false;
	// Build errors are printed. The application continues with the last successful build.
	spawn(process.execPath, [builder], { stdio: "inherit" }).once("exit", () => {
		isBuilding = false;
		if (hasChanged) {
			build();
		}
	});
}

let settled;
for (const folder of ["src", "packages"]) {
	watch(join(top, folder), { recursive: true }, () => {
		clearTimeout(settled);
		settled = setTimeout(build, 200);
	});
}

let application;
function run() {
	application = spawn(process.execPath, [join(top, "build/main/index.js"), ...process.argv.slice(2)], {
		stdio: "inherit",
		cwd: process.env.INIT_CWD,
		env: { ...process.env, KORVALE_DEVELOPMENT: "1" },
	});
	application.once("exit", (code) => (code === restartCode ? run() : process.exit(code ?? 1)));
}
run();
// With Ctrl+C, the application receives the signal itself. If only this process is terminated, the application has to be ended,
// too.
process.on("SIGTERM", () => application.kill());
