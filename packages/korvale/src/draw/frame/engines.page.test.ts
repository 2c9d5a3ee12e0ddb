import { expect } from "vitest";
import { describePictures } from "../../../../../tests/support/picture-page.ts";

describePictures<typeof import("./engines.page.ts")>("packages/korvale/src/draw/frame/engines.page.ts", ({ call, picture }) => {
	picture("a scene keeps its shadows and what is behind its glass while another engine builds shaders", async () => {
		expect(await call("openBeside")).toEqual({ change: 0, difference: 0 });
	});
});
