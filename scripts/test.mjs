// `npm test`: type check, lint, then every test. Extra arguments go to the test runner.
// The last line is always "N passed, N failed"; a failed check counts as one failed test.
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative, sep } from "node:path";
import { installMissing } from "./install.mjs";
import { listSecondTries, measureStages } from "./test-report.mjs";

await installMissing({ browser: true });

const bin = (name) => join("node_modules", ".bin", name);
const run = (program, args) => spawnSync(program, args, { stdio: "inherit", shell: process.platform === "win32" }).status === 0;

let passed = 0;
let failed = 0;
/** What each part of this run took, in milliseconds. */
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
/** For the application tests, which would build it once more. Others may build or run `build` itself meanwhile. */
const built = join(process.cwd(), "build", `tests-${process.pid}`);
if (extra.length === 0) {
	check("type check", bin("tsc"), ["--noEmit"]);
	check("lint", bin("biome"), ["ci", "."]);
	check("rooms", process.execPath, ["scripts/check-rooms.mjs"]);
	if (check("build", process.execPath, ["scripts/build.mjs", built])) {
		process.env.KORVALE_BUILD = built;
	}
}

const results = mkdtempSync(join(tmpdir(), "korvale-tests-"));
const report = join(results, "report.json");
const ok = run(bin("vitest"), ["run", "--reporter=default", "--reporter=json", `--outputFile.json=${report}`, ...extra]);
let failedTests = 0;
let secondTries = [];
try {
	const result = JSON.parse(readFileSync(report, "utf8"));
	const { numPassedTests, numFailedTests, testResults } = result;
	const brokenFiles = testResults.filter(
		(file) => file.status === "failed" && file.assertionResults.every((test) => test.status !== "failed"),
	);
	passed += numPassedTests;
	failedTests = numFailedTests + brokenFiles.length;
	for (const file of testResults) {
		file.name = relative(process.cwd(), file.name).split(sep).join("/");
	}
	Object.assign(stages, measureStages(result));
	secondTries = listSecondTries(result);
} catch (error) {
	console.error(`The tests left no report: ${error.message}`);
}
// The runner also fails for errors outside of any test.
failed += ok ? failedTests : Math.max(1, failedTests);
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
