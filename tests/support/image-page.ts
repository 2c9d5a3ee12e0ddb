import { afterAll, beforeAll, describe, test } from "vitest";
import { openTestPage, type TestPage } from "./test-page.ts";

export interface ImagePage<M> {
	call: TestPage<M>["call"];
	webgpu: boolean;
	/** A test that is left out where the machine doesn't offer this graphics API. */
	imageTest(name: string, run: () => Promise<void>): void;
}

/** Tests that look at images, drawn with both graphics APIs. The module's `open` answers whether the machine offers one. */
export function describeImages<M extends { open(webgpu: boolean): Promise<boolean> }>(
	modulePath: string,
	define: (page: ImagePage<M>) => void,
): void {
	describe.each([
		{ name: "WebGL", webgpu: false },
		{ name: "WebGPU", webgpu: true },
	])("$name", ({ webgpu }) => {
		let page: TestPage<M>;
		let isOffered = false;
		beforeAll(async () => {
			page = await openTestPage<M>(modulePath);
			isOffered = await (page as TestPage<{ open(webgpu: boolean): Promise<boolean> }>).call("open", webgpu); // as every M has it
		});
		afterAll(() => page.close());
		const imageTest: ImagePage<M>["imageTest"] = (name, run) =>
			test(name, { timeout: 240_000 }, async ({ skip }) => {
				skip(!isOffered, "this machine doesn't offer it");
				await run();
			});
		define({ call: (...args) => page.call(...args), webgpu, imageTest });
	});
}
