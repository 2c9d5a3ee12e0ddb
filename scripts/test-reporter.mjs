import { JsonReporter } from "vitest/node";

/** The test runner's report as JSON. Errors outside of any test, such as an unhandled rejection, make their file fail. */
export default class extends JsonReporter {
	onTestRunEnd(modules, strayErrors) {
		this.strayErrors = strayErrors;
		return super.onTestRunEnd(modules);
	}

	writeReport(content) {
		const report = { ...JSON.parse(content), strayErrors: 0 };
		for (const { message, VITEST_TEST_PATH } of this.strayErrors) {
			const file = report.testResults.find(({ name }) => name === VITEST_TEST_PATH);
			if (file) {
				file.status = "failed";
				file.message ||= message;
			} else {
				report.strayErrors++;
			}
		}
		return super.writeReport(JSON.stringify(report));
	}
}
