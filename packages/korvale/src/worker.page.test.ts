/*
 * Opens a page that runs a scene in a worker, and checks that its record and its picture arrive
 * although the worker has no document.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../tests/support/test-page.ts";

test("the whole package works in a worker without a document", async () => {
	const page = await openTestPage<typeof import("./worker.page.ts")>("packages/korvale/src/worker.page.ts");
	expect(await page.call("runInWorker")).toEqual({
		hasDocument: false,
		record: { meshes: [["box", [1, 0, 0]]], cameras: 1 },
		image: { size: [64, 64], isBoxLit: true, isRestDark: true },
	});
	await page.close();
});
