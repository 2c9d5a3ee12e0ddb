// Summarizes a test run: how long each kind of test took, and which tests only passed at the second attempt.

/** Kinds of tests in the order in which they run; see vitest.config.ts. */
const kinds = {
	"unit tests": (file) => !file.startsWith("tests/") && !/\.page\.test\.tsx?$/.test(file),
	"page tests": (file) => /\.page\.test\.tsx?$/.test(file),
	"application tests": (file) => file.startsWith("tests/"),
};

/** Milliseconds, each from the end of the previous kind. Shared preparations come first. */
export function measureStages({ startTime, testResults }) {
	const stages = {};
	if (testResults.length === 0) {
		return stages;
	}
	let end = Math.min(...testResults.map((file) => file.startTime));
	stages["preparing tests"] = end - startTime;
	for (const [name, isOfKind] of Object.entries(kinds)) {
		const files = testResults.filter((file) => isOfKind(file.name));
		if (files.length > 0) {
			const start = end;
			end = Math.max(...files.map((file) => file.endTime));
			stages[name] = end - start;
		}
	}
	return stages;
}

const hasFailed = ({ status }) => status === "failed";

export const listFailedFiles = ({ testResults }) => testResults.filter(hasFailed).map(({ name }) => name);

/**
 * Combines two runs: a test that has passed in one of them has passed, but keeps its failure for the report. `second` is null
 * when that run was aborted.
 */
export function joinTries(first, second) {
	const testResults = first.testResults.map((file) => {
		const again = second?.testResults.find(({ name }) => name === file.name);
		if (!again) {
			return file;
		}
		const assertionResults = again.assertionResults.map((test, index) => {
			const before = file.assertionResults[index];
			if (before?.status === "passed") {
				return before;
			}
			return test.status === "passed" ? { ...test, failureMessages: before?.failureMessages ?? [] } : test;
		});
		const status = isBroken(again) || assertionResults.some(hasFailed) ? "failed" : "passed";
		return { ...file, assertionResults, status };
	});
	return { ...first, testResults, strayErrors: first.strayErrors + (second?.strayErrors ?? 0) };
}

/** The failure of a shared preparation, or one outside of any test. */
const isBroken = (file) => hasFailed(file) && !file.assertionResults.some(hasFailed);

export function countTests({ testResults, strayErrors }) {
	const tests = testResults.flatMap(({ assertionResults }) => assertionResults);
	return {
		passed: tests.filter(({ status }) => status === "passed").length,
		failed: tests.filter(hasFailed).length + testResults.filter(isBroken).length + strayErrors,
	};
}

/** Tests and files that have passed, but failed at first. */
export function listSecondTries({ testResults }) {
	return testResults.flatMap(({ name, status, message, assertionResults }) => [
		...(status === "passed" && message ? [`${name}: ${message.split("\n")[0]}`] : []),
		...assertionResults
			.filter((test) => test.status === "passed" && test.failureMessages.length > 0)
			.map(({ fullName, failureMessages }) => `${name} › ${fullName}: ${failureMessages[0].split("\n")[0]}`),
	]);
}
