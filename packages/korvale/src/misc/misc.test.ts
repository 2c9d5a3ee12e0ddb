/*
 * Tests the helpers for property paths, records, tags, files and lists of changes. The file tests
 * swap what lies beneath the loader, which is `FileReading.read`, `WebRequest.prototype.open` or
 * the global `fetch`, or they ask a real local server. Then they compare the bytes that arrive or
 * count the requests. What they swap is shared state, so it is put back after each test.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { runInNewContext } from "node:vm";
import { afterEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { NullEngine } from "../engine/nullEngine.ts";
import { Color3 } from "../maths/color.ts";
import { Vector3 } from "../maths/vector3.ts";
import { Scene } from "../scene/index.ts";
import { RawTexture } from "../textures/index.ts";
import { ChangeLog } from "./changeLog.ts";
import {
	CopyFields,
	CopyRecord,
	type FileChunks,
	FileReading,
	GetPropertyByPath,
	GetReason,
	LoadChunks,
	LoadFile,
	LoadJson,
	ParseFields,
	SerializeFields,
	SetPropertyByPath,
	Tools,
	WebRequest,
} from "./index.ts";

describe("property paths", () => {
	test("read and write single numbers of nested values", () => {
		const target = { material: { albedoColor: new Color3(0, 0, 0) } };
		SetPropertyByPath(target, "material.albedoColor.g", 0.5);
		expect(GetPropertyByPath(target, "material.albedoColor.g")).toBe(0.5);
		// Reading past a missing step gives undefined, but writing throws, as there is no object
		// that could take the value.
		expect(GetPropertyByPath(target, "material.missing.g")).toBeUndefined();
		expect(() => SetPropertyByPath(target, "missing.g", 1)).toThrow('there is no "missing"');
	});

	// The whole path is checked before the first step, so a refused name at the end counts too,
	// though "a" exists.
	test.each(["__proto__.polluted", "constructor.prototype.polluted", "a.constructor"])("refuse %s", (path) => {
		expect(() => SetPropertyByPath({ a: {} }, path, 1)).toThrow("not allowed");
		expect(() => GetPropertyByPath({ a: {} }, path)).toThrow("not allowed");
		expect(Object.hasOwn(Object.prototype, "polluted")).toBe(false);
	});
});

test("marked fields of a class and its base travel through a record", () => {
	class Base {
		static serializedFields = { speed: "value" } as const;
		speed = 1;
	}
	class Derived extends Base {
		/**
		 * The list of the subclass names only its own fields. `speed` still gets into the record,
		 * because the lists are collected along the chain of classes.
		 */
		static override serializedFields = { offset: "vector3", tint: "color3" } as never;
		offset = new Vector3(1, 2, 3);
		tint: Color3 | null = null;
	}
	const source = new Derived();
	source.speed = 7;
	const record = SerializeFields(source);
	expect(record).toEqual({ speed: 7, offset: [1, 2, 3], tint: null });

	// The scene may be null here because only fields of kind "texture" use it.
	const parsed = ParseFields(new Derived(), { ...record, tint: [1, 0, 0] }, null as unknown as Scene);
	expect(parsed.offset).toEqual(new Vector3(1, 2, 3));
	expect(parsed.tint).toEqual(new Color3(1, 0, 0));

	const copy = new Derived();
	CopyFields(source, copy);
	expect(copy.offset).toEqual(source.offset);
	expect(copy.offset).not.toBe(source.offset);
});

test("what a game in a frame passes on is known by its kind, though the classes there are others", () => {
	// A new context has its own `Object`, `Float32Array` and `TypeError`, so `instanceof` fails
	// for its values here. `CopyRecord` counts prototypes instead: the record has one above it and
	// is copied, the tool has two and is shared.
	const make = <T>(code: string): T => runInNewContext(code);
	const record = make<{ list: { value: number }[]; tool: object }>("({ list: [{ value: 1 }], tool: new (class Tool {})() })");
	const copy = CopyRecord(record);
	record.list[0]!.value = 2;
	expect(copy.list[0]!.value).toBe(1);
	expect(copy.tool).toBe(record.tool);

	const texture = new RawTexture(make("new Float32Array([0.5, 2, 1, 1])"), 1, 1, new Scene(new NullEngine()));
	expect(texture.internalTexture!.data).toMatchObject({ format: "float", pixels: new Float32Array([0.5, 2, 1, 1]) });
	expect(GetReason(make("new TypeError('no wheels')"))).toBe("no wheels");
});

test("tags stay with their object", () => {
	const group = {};
	Tools.AddTags(group, "from-scene-link other");
	expect(Tools.HasTag(group, "from-scene-link")).toBe(true);
	Tools.RemoveTags(group, "other");
	expect(Tools.GetTags(group)).toBe("from-scene-link");
});

describe("files", () => {
	// Kept before a test replaces it, both for putting it back and for the replacement to call.
	const open = WebRequest.prototype.open;
	afterEach(() => {
		WebRequest.prototype.open = open;
		FileReading.read = null;
		vi.unstubAllGlobals();
	});

	test("every load passes the replaceable request", async () => {
		FileReading.read = async (url) => new TextEncoder().encode(`{ "read": "${url}" }`).buffer as ArrayBuffer;
		// The reader then gets the changed address, which shows that the loader takes the URL from
		// the request and not from its own argument.
		WebRequest.prototype.open = function (method, url) {
			open.call(this, method, `/public/${url}`);
		};
		expect(await LoadJson("data.json")).toEqual({ read: "/public/data.json" });
	});

	test("a failure names the file", async () => {
		FileReading.read = async () => {
			throw new Error("no such file");
		};
		await expect(LoadFile("gone.glb")).rejects.toThrow('Can\'t load "gone.glb": no such file');
	});

	test("inline data needs no file", async () => {
		expect(new Uint8Array(await LoadFile("data:application/octet-stream;base64,AQID"))).toEqual(new Uint8Array([1, 2, 3]));
	});

	test("inline data is handed on without parsing its URL, which may be as long as a model", async () => {
		const parse = vi.fn();
		// Code that calls `URL` during the load would reach this spy.
		vi.stubGlobal("URL", parse);
		vi.stubGlobal("fetch", async () => new Response("model"));
		expect((await LoadFile("data:application/octet-stream,model")).byteLength).toBe(5);
		expect(parse).not.toHaveBeenCalled();
	});

	test("reach the reader together when they are asked for together, however many they are", async () => {
		const asked: string[] = [];
		FileReading.read = async (url) => {
			asked.push(url);
			return new ArrayBuffer(1);
		};
		const files = Promise.all(Array.from({ length: 2000 }, (_, index) => LoadFile(`${index}`)));
		// Nothing has been awaited yet, so this holds only if each load calls the reader before
		// its own first pause. A queue or an earlier `await` would leave the list shorter.
		expect(asked).toHaveLength(2000);
		await files;
	});

	// The pattern repeats after 251 bytes, which doesn't divide the sizes of the pieces. Byte
	// 50,000 is 51 and byte 60,000 is 11, so a resumed load that joins its parts at the wrong
	// place shows up.
	const content = Uint8Array.from({ length: 100_000 }, (_, index) => index % 251);
	const load = async (url: string) => new Uint8Array(await LoadFile(url));
	const loadChunks = async (url: string) => {
		const chunks: number[] = [];
		for await (const chunk of (await LoadChunks(url)) as FileChunks) {
			chunks.push(...chunk);
		}
		return Uint8Array.from(chunks);
	};
	test.each([
		["an answer that breaks off", load, "half"],
		["an answer that breaks off, in chunks", loadChunks, "half"],
		["a connection that breaks off", load, "none"],
		["a busy server", load, "busy"],
	] as const)("come whole after %s", async (_, load, failure) => {
		const asked: string[] = [];
		const server = createServer(({ url }, response) => {
			asked.push(url!);
			// Only the second request fails. The first load takes request 1, the second load takes
			// 2 and its repetition 3, hence three in the end.
			if (asked.length !== 2) {
				response.write(content.subarray(0, 50_000));
				response.end(content.subarray(50_000));
			} else if (failure === "half") {
				// Breaking off in the callback lets the first 60,000 bytes be written out before
				// the connection ends.
				response.write(content.subarray(0, 60_000), () => response.destroy());
			} else if (failure === "none") {
				response.destroy();
			} else {
				response.writeHead(503).end();
			}
		}).listen(0, "127.0.0.1");
		onTestFinished(() => void server.close());
		await once(server, "listening");
		// The server listens on port 0, for which the system picks a free one, so the number is
		// known only after "listening".
		const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/file`;
		expect(await load(url)).toEqual(content);
		expect(await load(url)).toEqual(content);
		expect(asked).toHaveLength(3);
	});

	test("that aren't there are asked for once", async () => {
		const fetch = vi.fn(async (url: string) => new Response("", { status: url.endsWith("gone") ? 404 : 200 }));
		vi.stubGlobal("fetch", fetch);
		// This host has answered once, and still the 404 after it isn't asked for again.
		await LoadFile("https://a.b/there");
		await expect(LoadFile("https://a.b/gone")).rejects.toThrow("no such file");
		// From here on each fetch rejects. The three calls are one per file, without a repetition.
		fetch.mockRejectedValue(new TypeError("Failed to fetch"));
		await expect(LoadFile("https://unknown.b/file")).rejects.toThrow("Failed to fetch");
		expect(fetch).toHaveBeenCalledTimes(3);
	});

	const size = 2 ** 21;
	// The real size is 2,097,152 bytes. The header may tell 1,048,583, twice the size or nothing,
	// so it can't decide where the file ends or how much memory to take.
	test.each([
		["its size", size],
		["the size of a packed file", size / 2 + 7],
		["too much", size * 2],
		["what no memory holds", 1e15],
		["nothing", null],
	])("a large file comes whole from a server that tells %s", async (_, told) => {
		const content = new Uint8Array(size).map((_, index) => index % 251);
		const headers: Record<string, string> = told === null ? {} : { "content-length": `${told}` };
		const start = (controller: ReadableByteStreamController | ReadableStreamDefaultController) => {
			for (let at = 0; at < size; at += 300_000) {
				// `slice` copies each piece, because a byte stream takes over the buffer it is
				// given. With `subarray`, the first piece would take the whole content away.
				controller.enqueue(content.slice(at, at + 300_000));
			}
			controller.close();
		};
		// Only the first kind lets a reader bring its own buffer. Both are functions because a
		// body can be read only once, and each load needs a fresh one.
		for (const makeBody of [() => new ReadableStream({ type: "bytes", start }), () => new ReadableStream({ start })]) {
			vi.stubGlobal("fetch", async () => new Response(makeBody(), { headers }));
			for (const onProgress of [undefined, () => {}]) {
				expect(Buffer.compare(Buffer.from(await LoadFile("large.glb", onProgress)), content)).toBe(0);
			}
		}
	});
});

test("a reader of changes gets those that it has missed, unless they are too many", () => {
	const log = new ChangeLog<{ number: number }>();
	// This array also keeps the objects alive. The log holds them weakly and would leave out
	// collected ones.
	const changes = Array.from({ length: 1000 }, (_, number) => ({ number }));
	log.add(changes[1]!);
	const index = log.end;
	expect(log.since(index)).toEqual([]);
	log.add(changes[2]!);
	log.add(changes[3]!);
	expect([log.since(0), log.since(index)]).toEqual([changes.slice(1, 4), changes.slice(2, 4)]);
	for (const change of changes) {
		log.add(change);
	}
	// After 1003 additions the log has been emptied five times, at each 200, so it has forgotten
	// 1000 and keeps 3. Index 1 is too old, while 1002 still gives the last change.
	expect(log.since(index)).toBeNull();
	expect(log.since(log.end - 1)).toEqual([changes[999]]);
});
