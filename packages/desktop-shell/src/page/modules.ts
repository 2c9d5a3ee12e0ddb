/*
 * Resolves module requests by a blocking question to the main process, with "" for an answer of
 * null or undefined; `require` always throws.
 */
import { requestSync } from "./link.ts";

export const modules = {
	require(_path: string, _from = "/"): unknown {
		throw new Error("Modules are not loaded yet.");
	},
	provide(_name: string, _exports: unknown): void {},
	provideFor(_test: (request: string, from: string) => unknown | undefined): void {},
	forget(_pathPrefix: string): void {},
	resolve: (request: string, from: string): string => requestSync("modules.resolve", request, from) ?? "",
};
