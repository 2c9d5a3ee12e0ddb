// Reads what the test runner reports of a run: what each kind of test took, and what passed only at the second try.

/** Kinds of tests in the order in which they run; see vitest.config.ts. */
const kinds = {
	"unit tests": (file) => !file.startsWith("tests/") && !/\.page\.test\.tsx?$/.test(file),
	"page tests": (file) => /\.page\.test\.tsx?$/.test(file),
	"application tests": (file) => file.startsWith("tests/"),
};

/** Milliseconds, each from the end of what ran before. What all tests share is made first. */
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

/** Tests that passed, but have a failure to tell of. */
export function listSecondTries({ testResults }) {
	return testResults.flatMap(({ name, assertionResults }) =>
		assertionResults
			.filter(({ status, failureMessages }) => status === "passed" && failureMessages.length > 0)
			.map(({ fullName, failureMessages }) => `${name} › ${fullName}: ${failureMessages[0].split("\n")[0]}`),
	);
}
