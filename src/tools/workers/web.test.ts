/*
 * Runs the download and unpacking code against real local servers and real zip files in temporary
 * folders. Each server test starts its own server with one fixed answer, then checks either the
 * result or the wording of the error. The limits are tiny, so that silence and oversized answers
 * show within a fraction of a second.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { makeZip, type ZipEntry } from "../../../tests/support/zip.ts";
import { unzip } from "./unzip.ts";
import { checkAddress, download, getJson, usualLimits } from "./web.ts";

/**
 * 300 milliseconds of silence and 1000 bytes: the answers of 2000 spaces below are twice what is
 * allowed.
 */
const limits = { ...usualLimits, longestSilence: 300, largestText: 1000, largestFile: 1000 };

/**
 * Port 0 lets the system pick a free one, so tests don't collide. The address carries a query with
 * "secret" in it, which lets a test notice when an error message repeats the query.
 */
async function serve(answer: (response: ServerResponse) => void): Promise<string> {
	const server = createServer((_, response) => answer(response));
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	onTestFinished(() => {
		// Cutting open connections matters for the answers that never end: a plain close would
		// wait for them.
		server.closeAllConnections();
		server.close();
	});
	return `http://127.0.0.1:${(server.address() as AddressInfo).port}/file?signature=secret`;
}

/**
 * Sends one letter every 100 ms. "[1,2,3]" has 7 letters and ends after 750 ms, well beyond the
 * 300 ms of allowed silence, yet no single gap reaches that limit.
 */
const trickle = (response: ServerResponse, text: string) => {
	const letters = [...text];
	const timer = setInterval(() => response.write(letters.shift()), 100);
	// The extra 50 ms put the end after the last letter, but before the next tick, which would
	// have no letter left to write.
	setTimeout(
		() => {
			clearInterval(timer);
			response.end();
		},
		100 * letters.length + 50,
	);
};

// Each row is a server's behaviour and the error it must lead to. The circle redirects to its own
// path, so it runs until the number of redirects is used up.
test.each<[string, (response: ServerResponse) => void, RegExp]>([
	["silence", () => {}, /no answer for 0.3 seconds/],
	["silence in the middle", (response) => void response.write("["), /no answer for 0.3 seconds/],
	["an error", (response) => void response.writeHead(429).end(), /127.0.0.1 answered 429/],
	["a web page", (response) => void response.end("<h1>Sign in</h1>"), /no JSON/],
	["no end", (response) => void response.end(" ".repeat(2000)), /answered more than/],
	["a circle", (response) => void response.writeHead(302, { location: "/file" }).end(), /leads in a circle/],
	[
		"a way to other protocols",
		(response) => void response.writeHead(302, { location: "file:///etc/passwd" }).end(),
		/no address that may be loaded/,
	],
])("%s is told, and no query", async (_, answer, message) => {
	// The rejection is turned into a value, so that two checks can look at the same message. An
	// answer that wrongly succeeds has no message and fails the first of them.
	const error = (await getJson({ url: await serve(answer) }, limits).catch((error: Error) => error)) as Error;
	expect(error.message).toMatch(message);
	expect(error.message).not.toContain("secret");
});

test("a slow answer is none that has stopped", async () => {
	expect(await getJson({ url: await serve((response) => trickle(response, "[1,2,3]")) }, limits)).toEqual([1, 2, 3]);
});

test("an answer by HTTPS names nothing on this computer", () => {
	// The same kind of address is fine when the caller asks for it directly; here it is refused
	// because an HTTPS answer named it.
	expect(() => checkAddress("http://localhost:9542/x", new URL("https://example.com"))).toThrow();
	expect(() => checkAddress("http://example.com/x")).toThrow();
	expect(checkAddress("/x", new URL("https://example.com/y")).href).toBe("https://example.com/x");
});

test("a file is the announced one, or refused", async () => {
	const folder = mkdtempSync(join(tmpdir(), "web-"));
	const url = await serve((response) => void response.end("hello"));
	const path = join(folder, "deep/hello.txt");
	// The digest is in upper case on purpose: the comparison must not depend on the case.
	await download({ url, path, md5: "5D41402ABC4B2A76B9719D911017C592" }, () => {}, limits);
	expect(readFileSync(path, "utf8")).toBe("hello");
	await expect(download({ url, path, md5: "0".repeat(32) }, () => {}, limits)).rejects.toThrow("isn't the one that was announced");
	const endless = await serve((response) => void response.end(" ".repeat(2000)));
	await expect(download({ url: endless, path }, () => {}, limits)).rejects.toThrow("is larger than");
});

test.each<[string, ZipEntry, RegExp]>([
	["a way out", { name: "../x", data: "x" }, /\.\.\/x/],
	["an absolute name", { name: "/tmp/x", data: "x" }, /\/tmp\/x/],
	["a drive", { name: "C:/x", data: "x" }, /C:\/x/],
	["a link", { name: "link", data: "/etc", mode: 0o120777 }, /"link" is a link/],
	["encryption", { name: "x", data: "x", isEncrypted: true }, /"x" is encrypted/],
	["a size that lies", { name: "x", data: "x".repeat(100_000), stated: { size: 10 } }, /too many bytes/],
	["more than any disk has", { name: "x", data: "x", stated: { size: 0xffff_fff0 } }, /.+/],
	["damage", { name: "x", data: "x", stated: { crc: 1 } }, /"x" is damaged/],
])("an archive with %s is refused", async (_, entry, message) => {
	const folder = mkdtempSync(join(tmpdir(), "zip-"));
	const archive = join(folder, "a.zip");
	// The good entry comes first, so the archive as a whole must be refused even though it starts
	// well.
	writeFileSync(archive, makeZip([{ name: "good.txt", data: "good" }, entry]));
	await expect(unzip(archive, folder)).rejects.toThrow(message);
	expect(readdirSync(folder)).not.toContain("link");
});

test("archives of other systems are unpacked", async () => {
	const folder = mkdtempSync(join(tmpdir(), "zip-"));
	// A backslash in a name has to become a folder, and an entry without data an empty file.
	writeFileSync(join(folder, "a.zip"), makeZip([{ name: "maps\\Größe.txt", data: "1 m" }, { name: "empty/" }, { name: "nothing" }]));
	await unzip(join(folder, "a.zip"), folder);
	expect(readFileSync(join(folder, "maps/Größe.txt"), "utf8")).toBe("1 m");
	expect(readFileSync(join(folder, "nothing"), "utf8")).toBe("");
});
