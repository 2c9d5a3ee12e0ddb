import { expect, test } from "vitest";
import { untilAborted } from "./draw.ts";

test("a render that was cancelled before its first frame leaves no unhandled rejection", async () => {
	const work = Promise.reject(new Error("The drawing was given up"));
	await expect(untilAborted(work, AbortSignal.abort("cancelled"))).rejects.toBe("cancelled");
});
