// `npm test`: type check, lint, then all tests. Additional arguments are passed to the test runner. The last line is always "N
// passed, N failed"; a failed check counts as one failed test.
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative, sep } from "node:path";
import { installMissing, installTestPrograms } from "./install.mjs";
import { countTests, joinTries, listFailedFiles, listSecondTries, measureStages } from "./test-report.mjs";

await installMissing();
await installTestPrograms();

const bin = (name) => join("node_modules", ".bin", name);
const run = (program, args) => {
	// On Windows, those of packages are batch files. A shell would split the path of Node.js at its space.
	const shell = process.platform === "win32" && program !== process.execPath;
	return spawnSync(program, args, { stdio: "inherit", shell }).status === 0;
};

let passed = 0;
let failed = 0;
/** Milliseconds for each part of this run. */
const stages = {};

function check(name, program, args) {
	const start = Date.now();
	const ok = run(program, args);
	stages[name] = Date.now() - start;
	console.log(`${ok ? "ok" : "FAILED"}: ${name}`);
	ok ? passed++ : failed++;
	return ok;
}

const extra = process.argv.slice(2);
/** A separate build for the application tests, which would otherwise build once more. `build` itself may be in use meanwhile. */
const built = join(process.cwd(), "build", `tests-${process.pid}`);
if (extra.length === 0) {
	check("type check", bin("tsc"), ["--noEmit"]);
	check("lint", bin("biome"), ["ci", "."]);
	check("imports", process.execPath, ["scripts/check-imports.mjs"]);
	if (check("build", process.execPath, ["scripts/build.mjs", built])) {
		process.env.KORVALE_BUILD = built;
	}
}

const results = mkdtempSync(join(tmpdir(), "korvale-tests-"));

/** @returns the runner's report, or null when it was aborted. */
function runTests(filters) {
	const report = join(results, "report.json");
	rmSync(report, { force: true });
	run(bin("vitest"), ["run", "--reporter=default", "--reporter=./scripts/test-reporter.mjs", `--outputFile.json=${report}`, ...filters]);
	try {
		const result = JSON.parse(readFileSync(report, "utf8"));
		for (const file of result.testResults) {
			file.name = relative(process.cwd(), file.name).split(sep).join("/");
		}
		return result;
	} catch (error) {
		console.error(`The tests have written no report: ${error.message}`);
		return null;
	}
}

/**
 * Pages use software rendering, so on a busy machine, a frame may take longer than a test waits. A second attempt needs a new
 * application, because the first one is in an undefined state. If many tests have failed, it wasn't by chance.
 */
const maxRetries = 10;

let result = runTests(extra);
let secondTries = [];
if (result) {
	Object.assign(stages, measureStages(result));
	const failedFiles = listFailedFiles(result);
	if (process.env.CI && failedFiles.length > 0 && failedFiles.length <= maxRetries) {
		console.log(`Once more: ${failedFiles.join(", ")}`);
		const start = Date.now();
		result = joinTries(result, runTests(failedFiles));
		stages["second tries"] = Date.now() - start;
	}
	secondTries = listSecondTries(result);
	const counts = countTests(result);
	passed += counts.passed;
	failed += counts.failed;
} else {
	failed++;
}
if (process.env.CI && extra.length === 0 && process.platform === "linux") {
	// If something hangs there, the other tests still have a result.
	check("Windows", "timeout", ["90m", "tests/windows/run.sh"]);
}
for (const folder of [results, built]) {
	rmSync(folder, { recursive: true, force: true });
}

for (const [name, milliseconds] of Object.entries(stages)) {
	console.log(`${name}: ${Math.round(milliseconds / 1000)} s`);
}
for (const name of secondTries) {
	console.log(`Failed at first: ${name}`);
}
console.log(`${secondTries.length} passed at the second try only`);
console.log(`${passed} passed, ${failed} failed`);
process.exitCode = failed > 0 ? 1 : 0;
