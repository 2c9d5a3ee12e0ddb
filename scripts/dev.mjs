// `npm run dev [-- project file]`: the application with developer tools. It follows the sources: pages reload, a changed
// main process starts anew.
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
	// A failure is printed; the application goes on with the last good build.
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
// Ctrl+C reaches the application by itself. Whoever ends this process alone means both.
process.on("SIGTERM", () => application.kill());
