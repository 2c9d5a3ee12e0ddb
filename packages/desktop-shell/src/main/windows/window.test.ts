import { expect, test } from "vitest";
import type { Browser } from "../browser/browser.ts";
import { Window, type WindowBootstrapOptions } from "./window.ts";

test("a page that is faster than the creation of its window is heard all the same", async () => {
	const browser = { devtools: { send: async () => ({}) } } as unknown as Browser; // that has nothing to say
	const options = { id: 1, kind: "editor", secret: "", host: "", url: "", bootstrapScript: "" } as WindowBootstrapOptions;
	const window = new Window(browser, options);
	const created = window.ready.then(() => Promise.all([window.once("loaded"), window.once("ready")]));
	void window.report("loaded");
	void window.report("ready", "editor");
	await window.attach({ targetId: "1", sessionId: "1" });
	expect(await created).toEqual([[], ["editor"]]);
});
