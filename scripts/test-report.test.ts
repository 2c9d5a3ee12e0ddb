/*
 * Checks the arithmetic of the test report on small handmade reports, without running a test
 * runner. The helpers build files and tests with just the fields that the script reads. One test
 * covers the times of the stages, the other follows a first run, its second try and the two
 * joined.
 */
import { expect, test } from "vitest";

// The script is plain JavaScript, so its types stand here.
interface Report {
	startTime: number;
	strayErrors: number;
	testResults: object[];
}
interface TestReport {
	countTests(report: Report): { passed: number; failed: number };
	joinTries(first: Report, second: Report | null): Report;
	listFailedFiles(report: Report): string[];
	listSecondTries(report: Report): string[];
	measureStages(report: Report): object;
}
const script = new URL("./test-report.mjs", import.meta.url).href;
const { countTests, joinTries, listFailedFiles, listSecondTries, measureStages }: TestReport = await import(script);

const passed = { status: "passed", fullName: "draws a box", failureMessages: [] as string[] };
const failed = { status: "failed", fullName: "draws a ball", failureMessages: ["Error: no picture\n    at x.ts:1"] };
/**
 * Counts neither as passed nor as failed.
 */
const skipped = { ...passed, status: "skipped" };
const report = (...testResults: object[]): Report => ({ startTime: 0, strayErrors: 0, testResults });
const file = (name: string, status: string, ...assertionResults: object[]) => ({ name, status, message: "", assertionResults });

test("a run tells what each kind of test took", () => {
	const took = (name: string, startTime: number, endTime: number) => ({ ...file(name, "passed", passed), startTime, endTime });
	// Out of order on purpose of the check: the path decides the kind. Unit tests end at 25, the
	// later of 20 and 25, and begin at 10, which gives 15. Page tests then take 80 - 25 = 55.
	const files = [
		took("tests/play.test.ts", 90, 200),
		took("src/tools/paths.test.ts", 10, 20),
		took("packages/korvale/src/draw/canvas.page.test.ts", 30, 80),
		took("scripts/pack-korvale-packages.test.ts", 12, 25),
	];
	expect(measureStages(report(...files))).toEqual({
		"preparing tests": 10,
		"unit tests": 15,
		"page tests": 55,
		"application tests": 120,
	});
});

test("what failed gets a second try, and is named when it passes then", () => {
	const first = report(
		file("late", "failed", passed, failed),
		file("wrong", "failed", failed),
		{ ...file("closed", "failed", skipped), message: "The application didn't start" },
		{ ...file("loose", "failed", passed), message: "A forgotten promise" },
		file("good", "passed", passed),
	);
	// Two failed tests, plus "closed" and "loose", which failed as files without a failed test in
	// them.
	expect(countTests(first)).toEqual({ passed: 3, failed: 4 });
	expect(listFailedFiles(first)).toEqual(["late", "wrong", "closed", "loose"]);

	const second = report(
		file("late", "failed", failed, { ...failed, status: "passed", failureMessages: [] }),
		file("wrong", "failed", failed),
		file("closed", "passed", passed),
		file("loose", "failed", passed),
	);
	const both = joinTries(first, second);
	// "late" now has two passed tests, since its first one keeps the result of the first run.
	// "closed", "loose" and "good" add one each. "wrong" and the file "loose" still fail.
	expect(countTests(both)).toEqual({ passed: 5, failed: 2 });
	expect(listFailedFiles(both)).toEqual(["wrong", "loose"]);
	expect(listSecondTries(both)).toEqual(["late › draws a ball: Error: no picture", "closed: The application didn't start"]);
	expect(joinTries(first, null)).toEqual(first);
});
