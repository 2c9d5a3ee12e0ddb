/*
 * Runs the client against a local server that can be told to misbehave, and checks what reaches
 * the caller: bytes, progress or an error that names the server. `spoil` sets a fault for one
 * path, and `mend` runs after each test, so that faults don't pass from one to the next. Small
 * limits keep the waits for silence short; the tests of redirects and of aborting use the usual
 * ones.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { type Fault, Marketplaces } from "../../../tests/support/marketplaces.ts";
import { download, getBytes, getJson } from "./client.ts";
import { readWebUrl } from "./tasks.ts";

const services = new Marketplaces();
beforeAll(() => services.start());
afterEach(() => services.mend());
afterAll(() => services.stop());

const limits = { silenceTimeout: 300, maxAnswerSize: 100_000, maxFileSize: 100_000 };
const answer = "/info/rock_floor";
const imagePath = "/files/rock_ao_1k.jpg";
/**
 * Carries a query, so that a message quoting the whole URL would show "signature".
 */
const urlOf = (path: string) => `${services.url}${path}?signature=5`;

test.each<[Fault, RegExp]>([
	["silent", /^127.0.0.1 has sent nothing for 0.3 s$/],
	["silent in the middle", /^127.0.0.1 has sent nothing for 0.3 s$/],
	["cut off", /^127.0.0.1 broke off/],
	["halved", /valid JSON|wrong checksum/],
	["endless", /^127.0.0.1 sends more than/],
	["a circle", /^127.0.0.1 redirects in a circle$/],
	["a web page", /valid JSON|wrong checksum/],
	[401, /^127.0.0.1 answered 401$/],
	[404, /answered 404/],
	[429, /answered 429/],
	[500, /answered 500/],
	[(response) => response.writeHead(302, { Location: "file:///etc/passwd" }).end(), /isn't allowed/],
	[(response) => response.writeHead(302, { Location: "http://example.com/" }).end(), /isn't allowed/],
])("%s: the server is named, and why; never the query", async (fault, message) => {
	services.spoil(answer, fault);
	services.spoil(imagePath, fault);
	const path = join(mkdtempSync(join(tmpdir(), "web-")), "ao.jpg");
	const file = { url: urlOf(imagePath), path, md5: "0".repeat(32) };
	// Both ways must tell of the same fault. Where a pattern has two parts, the first is for the
	// JSON and the second for the file.
	for (const ask of [
		() => getJson({ url: `${services.url}${answer}` }, undefined, limits),
		() => download(file, () => {}, undefined, limits),
	]) {
		// Failures become values here. A download that succeeds gives a number, which has no
		// message and so doesn't match.
		const error = (await ask().catch((error: Error) => error)) as Error;
		expect(error.message).toMatch(message);
		expect(error.message).not.toContain("signature");
	}
});

// Each piece restarts the timer, so the 300 ms limit the gap between two pieces, not the whole
// answer.
test("a slow answer is none that has stopped", async () => {
	services.spoil(answer, "trickling");
	expect(await getJson({ url: `${services.url}${answer}` }, undefined, limits)).toMatchObject({ name: "Rock Floor" });
});

test("no network is told as such", async () => {
	await expect(getBytes({ url: "http://127.0.0.1:1/x" })).rejects.toThrow(/^127.0.0.1 can't be reached/);
});

// In these rows, plain http passes for a foreign host only with `mayBePlain`. Localhost needs no
// such leave, but is refused when a foreign address leads there. A relative address is read
// against the one where it was found.
test.each([
	["https://example.com/x", undefined, false, true],
	["http://example.com/x", undefined, false, false],
	["http://example.com/x", undefined, true, true],
	["http://localhost:9542/x", undefined, false, true],
	["http://localhost:9542/x", "https://example.com", true, false],
	["/x", "https://example.com/y", false, true],
	["javascript:alert(1)", undefined, true, false],
	["file:///etc/passwd", "http://localhost", true, false],
])("%s, found at %s", (address, foundAt, mayBePlain, isRead) => {
	expect(readWebUrl(address, foundAt, mayBePlain) !== null).toBe(isRead);
});

test("a connection that breaks once or twice costs no file", async () => {
	// Two breaks are as many as three attempts can bear. The size is that of the last attempt
	// alone, as each counts from 0: not 10 + 10 + the whole.
	let breaks = 2;
	services.spoil(imagePath, (response, content) => {
		response.writeHead(200, { "Content-Length": content.length });
		breaks-- > 0 ? response.write(content.subarray(0, 10), () => response.destroy()) : response.end(content);
	});
	const path = join(mkdtempSync(join(tmpdir(), "web-")), "ao.jpg");
	expect(await download({ url: urlOf(imagePath), path }, () => {}, undefined, limits)).toBe(readFileSync(path).length);
});

test("a file comes whole, by way of another host, and tells how far it is", async () => {
	const folder = mkdtempSync(join(tmpdir(), "web-"));
	const path = join(folder, "deep/ao.jpg");
	const steps: number[] = [];
	const size = await download({ url: urlOf("/get/rock_ao_1k.jpg"), path }, (loaded) => steps.push(loaded));
	expect(readFileSync(path)).toEqual(services.files.get("rock_ao_1k.jpg"));
	expect([size, steps.at(-1)]).toEqual([readFileSync(path).length, size]);
	expect(services.complaints).toEqual([]);
});

test("credentials are for the host that asked for them", async () => {
	const headers = { Authorization: "Bearer x" };
	await getBytes({ url: urlOf("/get/rock_ao_1k.jpg"), headers });
	// One entry, for `/get/`: the host that it redirects to must not have received the header.
	expect(services.complaints).toEqual([expect.stringContaining("/get/")]);
	// The list outlives the test, and another expects it empty.
	services.complaints.length = 0;
});

test("an aborted download ends, and writes no more", async () => {
	const folder = mkdtempSync(join(tmpdir(), "web-"));
	services.spoil(imagePath, "endless");
	const controller = new AbortController();
	const loading = download({ url: urlOf(imagePath), path: join(folder, "x") }, () => controller.abort(), controller.signal);
	await expect(loading).rejects.toThrow();
	// Overwrites what had come by then; a stream still at work would show within the next 100 ms.
	writeFileSync(join(folder, "x"), "");
	await new Promise((resolve) => setTimeout(resolve, 100));
	expect(readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"))).toEqual([""]);
});
