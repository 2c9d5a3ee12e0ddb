import { defineConfig } from "vitest/config";
import { LongFirst } from "./tests/support/long-first.ts";

// Three kinds of test, told apart by where they stand and how they are named:
// "unit" runs in Node beside the code, "page" needs a real browser page (*.page.test.ts),
// "app" starts the whole application (tests/). They run in this order, as each needs more of the machine.
export default defineConfig({
	test: {
		sequence: { sequencer: LongFirst },
		projects: [
			{
				extends: true,
				test: {
					name: "unit",
					sequence: { groupOrder: 0 },
					include: ["packages/*/src/**/*.test.{ts,tsx}", "src/**/*.test.{ts,tsx}", "scripts/**/*.test.ts"],
					exclude: ["**/*.page.test.{ts,tsx}", "**/node_modules/**"],
					testTimeout: 60_000,
					// Some start a browser first.
					hookTimeout: 40_000,
				},
			},
			{
				extends: true,
				test: {
					name: "page",
					sequence: { groupOrder: 1 },
					include: ["packages/*/src/**/*.page.test.{ts,tsx}", "src/**/*.page.test.{ts,tsx}"],
					globalSetup: ["tests/support/page-server.ts"],
					expect: { poll: { timeout: 20_000 } },
					testTimeout: 120_000,
					hookTimeout: 120_000,
					maxWorkers: 7,
				},
			},
			{
				extends: true,
				test: {
					name: "app",
					sequence: { groupOrder: 2 },
					include: ["tests/**/*.test.ts"],
					globalSetup: ["tests/support/build.ts"],
					expect: { poll: { timeout: 60_000 } },
					testTimeout: 240_000,
					hookTimeout: 120_000,
					maxWorkers: 4,
				},
			},
		],
	},
});
