import { expect, test } from "vitest";

// The script is plain JavaScript, so its types stand here.
const script = new URL("./test-report.mjs", import.meta.url).href;
type Read<T> = (report: { startTime: number; testResults: object[] }) => T;
const { listSecondTries, measureStages }: { listSecondTries: Read<string[]>; measureStages: Read<object> } = await import(script);

const passed = { status: "passed", fullName: "draws a box", failureMessages: [] as string[] };
const file = (name: string, startTime: number, endTime: number, ...assertionResults: object[]) => ({
	name,
	startTime,
	endTime,
	assertionResults,
});

test("a run tells what each kind of test took, and names what passed at the second try only", () => {
	const late = { ...passed, fullName: "draws a ball", failureMessages: ["Error: no picture\n    at x.ts:1"] };
	const report = {
		startTime: 0,
		testResults: [
			file("tests/play.test.ts", 90, 200, passed),
			file("src/tools/paths.test.ts", 10, 20, passed),
			file("packages/korvale/src/draw/canvas.page.test.ts", 30, 80, passed, late),
			file("scripts/pack-makers.test.ts", 12, 25, { ...late, status: "failed" }),
		],
	};
	expect(measureStages(report)).toEqual({ "preparing tests": 10, "unit tests": 15, "page tests": 55, "application tests": 120 });
	expect(listSecondTries(report)).toEqual(["packages/korvale/src/draw/canvas.page.test.ts › draws a ball: Error: no picture"]);
});
