import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openShell, type TestShell, type TestWindow } from "../testing/open-shell.ts";

let shell: TestShell;
let page: TestWindow;

beforeAll(async () => {
	shell = await openShell();
	page = await shell.open();
});

afterAll(() => shell?.end());

test("a page reads a file and knows the application", async () => {
	const file = join(shell.folder, "50% #1?.txt");
	writeFileSync(file, "grüß dich");
	expect(await page.run(({ files }, path) => files.readText(path), file)).toBe("grüß dich");
	expect(await page.run((_, path) => fetch(path).then((response) => response.text()), file)).toBe("grüß dich");
	expect(await page.run(({ files }, path) => [files.existsSync(path), files.existsSync(`${path}x`)], file)).toEqual([true, false]);
	expect(await page.run(({ application }) => application.version)).toBe("1.2.3");
});
