/*
 * Has the page draw one kind of scene on two engines, and expects no difference at all, over time
 * or between them.
 */
import { expect } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

describeImages<typeof import("./engines.page.ts")>("packages/korvale/src/draw/frame/engines.page.ts", ({ call, imageTest }) => {
	imageTest("a scene keeps its shadows and what is behind transmissive materials while another engine builds shaders", async () => {
		expect(await call("openBeside")).toEqual({ change: 0, difference: 0 });
	});
});
