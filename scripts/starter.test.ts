import { expect, onTestFinished, test, vi } from "vitest";
// @ts-expect-error: scripts have no types
import { endWithStarter } from "./starter.mjs";

test.each(["SIGINT", "SIGHUP"] as const)("after %s, the application itself decides when it ends", (signal) => {
	const hear = vi.fn();
	for (const name of ["SIGINT", "SIGHUP"] as const) {
		process.on(name, hear);
		onTestFinished(() => void process.off(name, hear));
	}
	const forget = vi.spyOn(globalThis, "clearInterval");
	endWithStarter();
	expect(forget).not.toHaveBeenCalled();
	process.emit(signal);
	expect(forget).toHaveBeenCalledOnce();
	process.emit(signal === "SIGINT" ? "SIGHUP" : "SIGINT");
	expect(hear).toHaveBeenCalledTimes(2);
	forget.mockRestore();
});
