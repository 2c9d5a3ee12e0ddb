/*
 * Tests the bridge as a process of its own: it is built once into a temporary folder, started by a
 * real client over standard input and output, and pointed at a local HTTP server that plays the
 * editor's window. A test passes `openWindow` a function that answers requests, hands the
 * resulting `env` to `connect`, and checks what the client receives or what reached the window.
 * Both helpers register their cleanup with `onTestFinished`, so they have to be called while a
 * test runs.
 */
import { mkdtempSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { tools } from "../descriptions/index.ts";
import type { ToolArgument } from "../descriptions/tool-table.ts";
import { instructions } from "./instructions.ts";

const folder = mkdtempSync(join(tmpdir(), "bridge-"));
beforeAll(async () => {
	// Resolved against this file, so the folder in which the tests are started doesn't matter.
	const script = new URL("../../../scripts/build.mjs", import.meta.url).href;
	await (await import(script)).buildBridge(folder);
});

/** An agent's client, with the bridge as agents start it. */
async function connect(env: Record<string, string> = {}): Promise<Client> {
	const client = new Client({ name: "test", version: "1" });
	await client.connect(new StdioClientTransport({ command: process.execPath, args: [join(folder, "index.js")], env }));
	onTestFinished(() => client.close());
	return client;
}

/** A window of the editor, as far as the bridge knows it. */
async function openWindow(answer: (data: Record<string, unknown>, response: ServerResponse, request: IncomingMessage) => void) {
	const server = createServer(async (request, response) => {
		// The pieces are joined as bytes before decoding, because a character of several bytes may
		// be split between two of them.
		const pieces: Buffer[] = [];
		for await (const piece of request) {
			pieces.push(piece);
		}
		answer(JSON.parse(Buffer.concat(pieces).toString()), response, request);
	});
	// Port 0 lets the system pick a free port, so windows of different tests can't collide. The
	// number is known only once the server listens.
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	// Open connections are cut first, since `server.close` alone waits for them. A test may call
	// this early to let the window vanish; the second call at its end does no harm.
	const close = () => {
		server.closeAllConnections();
		server.close();
	};
	onTestFinished(close);
	const { port } = server.address() as AddressInfo;
	return { env: { KORVALE_EDITOR_MCP_URL: `http://127.0.0.1:${port}`, KORVALE_EDITOR_MCP_TOKEN: "secret" }, close };
}

/** Some agents leave out tools that say less. */
const isTyped = ({ type, anyOf, items }: ToolArgument): boolean =>
	anyOf ? anyOf.every(isTyped) : type !== undefined && (type !== "array" || (items !== undefined && isTyped(items)));

test("agents see every tool, and what each wants", async () => {
	const { env } = await openWindow(() => {});
	const listed = (await (await connect(env)).listTools()).tools;
	expect(listed.map(({ name }) => name)).toEqual(["get_instructions", ...Object.keys(tools)]);
	for (const { name, description, inputSchema } of listed) {
		expect(description, name).toBeTruthy();
		const { properties = {}, required = [] } = inputSchema;
		expect(Object.keys(properties), name).toEqual(expect.arrayContaining(required));
		// Collects the arguments without a full type, so that a failure names them. A list counts
		// as typed only if its items are, and an `anyOf` only if each alternative is.
		expect(
			Object.entries(properties).filter(([, argument]) => !isTyped(argument as ToolArgument)),
			name,
		).toEqual([]);
	}
	expect(instructions.length).toBeLessThan(6000);
	// Finds words joined by underscores, such as get_node, and so catches a tool that was renamed
	// while the instructions still mention the old name. Words in camel case don't match.
	for (const [, name] of instructions.matchAll(/\b([a-z]+(?:_[a-z]+)+)\b/g)) {
		expect(Object.keys(tools)).toContain(name);
	}
});

test("calls reach the window, and its answers and errors the agent", async () => {
	const picture = { imageBase64: "eA==", mimeType: "image/png" };
	const { env, close } = await openWindow(({ endpoint, ...data }, response, { headers }) => {
		expect(headers).toMatchObject({ "x-korvale-editor-token": "secret" });
		expect(headers).not.toHaveProperty("origin");
		if (endpoint === "get_screenshot") {
			response.end(JSON.stringify(picture));
		} else if (endpoint === "execute_batch") {
			// The second result has a value beside its picture: the picture has to move out into
			// an entry of its own, while `width` stays in the text.
			response.end(
				JSON.stringify({
					results: [
						{ ok: true, data: { deleted: true } },
						{ ok: true, data: { ...picture, width: 5 } },
					],
				}),
			);
		} else if (endpoint === "get_node") {
			// With a status other than 200, the bridge passes on the text under `error` as the
			// reason.
			response.writeHead(500).end(JSON.stringify({ error: `Node not found: ${data["nodeId"]}` }));
		} else {
			// One long text, well below the bridge's limit of 10,000,000 bytes, which has to
			// arrive at its length.
			response.end(JSON.stringify({ text: "x".repeat(2_000_000) }));
		}
	});
	const client = await connect(env);
	const call = (name: string, data = {}) => client.callTool({ name, arguments: data });
	// Sent at the same time, so each answer must find its way back to its own call.
	const [seen, batch, missing, large] = await Promise.all([
		call("get_screenshot"),
		call("execute_batch", { actions: [] }),
		call("get_node", { nodeId: "a" }),
		call("list_assets"),
	]);
	const image = { type: "image", data: "eA==", mimeType: "image/png" };
	// Without its picture this answer is an empty object, for which no text is added.
	expect(seen.content).toEqual([image]);
	const results = [{ deleted: true }, { width: 5 }].map((data) => ({ ok: true, data }));
	expect(batch.content).toEqual([image, { type: "text", text: JSON.stringify({ results }) }]);
	expect(missing).toMatchObject({ isError: true, content: [{ type: "text", text: "Node not found: a" }] });
	expect(JSON.stringify(large.content).length).toBeGreaterThan(2_000_000);
	close();
	expect(await call("get_node")).toMatchObject({ isError: true, content: [{ text: expect.stringContaining("window has gone") }] });
});

test("what is too long for agents is shortened, and a value that a tool ignores is told", async () => {
	const summary = { className: "Mesh", parentId: null, position: [0, 0, 0] };
	const boxes = Array.from({ length: 2000 }, (_, index) => ({ id: crypto.randomUUID(), name: `Box ${index}`, ...summary }));
	// The only failure lies in the middle, the part that a shortened list loses. It has to survive
	// nevertheless.
	const results = boxes.map((data, index) => (index === 999 ? { ok: false, error: "No room." } : { ok: true, data }));
	const { env } = await openWindow(({ endpoint }, response) => {
		response.end(JSON.stringify(endpoint === "execute_batch" ? { results } : boxes[0]));
	});
	const client = await connect(env);
	const call = async (name: string, data = {}) => {
		const { content } = await client.callTool({ name, arguments: data });
		return (content as { text: string }[]).map(({ text }) => text);
	};
	// The answer is the first text; notes from the bridge follow it.
	const [long, ...notes] = await call("execute_batch", { actions: [] });
	expect(long!.length).toBeLessThan(40_000);
	const told = JSON.parse(long!).results;
	expect([told[0], told.at(-1)].map(({ data }) => data)).toEqual(
		[0, 1999].map((index) => ({ id: boxes[index]!.id, name: `Box ${index}` })),
	);
	// One entry of the shortened list is the text that counts the rest. With 101 entries, 100 are
	// results, so it must say "1900 more", which is 2001 - 101.
	expect(told).toEqual(expect.arrayContaining([results[999], `${2001 - told.length} more`]));
	expect(notes).toEqual([expect.stringContaining("too long")]);
	// A wrong choice doesn't stop the call: the window's answer comes first, then the note.
	expect(await call("set_light_shadows", { nodeName: "Sun", generatorType: "soft" })).toEqual([
		JSON.stringify(boxes[0]),
		'"generatorType" of set_light_shadows is one of "classic", "cascaded".',
	]);
});

test("of a large tree, agents see all that is at its top, and all below the node that they ask for", async () => {
	const make = (name: string, children: object[] = []) => ({ id: crypto.randomUUID(), name, type: "Mesh", children });
	const houses = Array.from({ length: 50 }, (_, house) =>
		make(
			`House ${house}`,
			Array.from({ length: 12 }, (_, wall) => make(`Wall ${wall}`)),
		),
	);
	const { env } = await openWindow(({ rootNodeName }, response) => {
		// The houses are at the top of the first answer but one level deeper in the second, below
		// the town.
		response.end(JSON.stringify(rootNodeName ? [make("Town", houses)] : houses));
	});
	const client = await connect(env);
	for (const data of [{}, { rootNodeName: "Town" }]) {
		const { content } = await client.callTool({ name: "get_scene_hierarchy", arguments: data });
		const [text] = (content as { text: string }[]).map(({ text }) => text);
		const answer = JSON.parse(text!);
		const shown = answer.length === 1 ? answer[0].children : answer;
		// Each house keeps all its own values, and only its 12 walls are replaced by their number.
		expect(shown).toEqual(houses.map((house) => ({ ...house, children: "12 more" })));
	}
});

test("a batch whose pictures are too large still tells what it has done", async () => {
	// One such picture would fit into an answer, but two take 12,000,000 bytes and exceed the
	// limit of 10,000,000.
	const picture = { imageBase64: "x".repeat(6_000_000), mimeType: "image/png" };
	const { env } = await openWindow((_, response) => response.end(JSON.stringify({ results: [{ data: picture }, { data: picture }] })));
	const { content, isError } = await (await connect(env)).callTool({ name: "execute_batch", arguments: { actions: [] } });
	expect(isError).toBeFalsy();
	// Both results are still there, emptied of their pictures, and a note says why.
	expect(content).toEqual([
		{ type: "text", text: '{"results":[{"data":{}},{"data":{}}]}' },
		{ type: "text", text: expect.stringContaining("too large") },
	]);
});

test("a call with an argument that its tool doesn't have never reaches the window", async () => {
	const called: unknown[] = [];
	const { env } = await openWindow(({ endpoint }, response) => {
		called.push(endpoint);
		response.end("{}");
	});
	const client = await connect(env);
	// Wrong in two places: `type` stands beside `data` instead of in it, and `typ` is no argument
	// of create_light.
	const wrong = { endpoint: "create_light", type: "point", data: { typ: "spot" } };
	// The same wrong action is sent twice, yet the pattern, fixed at both ends, allows each
	// complaint once. Those about the entries come before those about their data.
	const calls: [name: string, data: Record<string, unknown>, reason: RegExp][] = [
		["write_script", { path: "src/a.ts", text: "// new" }, /^write_script takes no "text", but "path", "content".\nNothing was done.$/],
		[
			"execute_batch",
			{ actions: [wrong, wrong] },
			/^An entry of "actions" takes no "type", but "endpoint", "data".\ncreate_light takes no "typ", but "type", .*\nNothing was done.$/,
		],
	];
	for (const [name, data, reason] of calls) {
		const answer = await client.callTool({ name, arguments: data });
		expect(answer).toEqual({ isError: true, content: [{ type: "text", text: expect.stringMatching(reason) }] });
	}
	// Even the batch as a whole was held back, so no part of it can have run.
	expect(called).toEqual([]);
});

// Without the address and token in `env`, the list of tools is empty, and a call made regardless
// is answered with an error.
test("outside the editor it offers nothing", async () => {
	const client = await connect();
	expect((await client.listTools()).tools).toEqual([]);
	expect(await client.callTool({ name: "get_node", arguments: {} })).toMatchObject({ isError: true });
});
