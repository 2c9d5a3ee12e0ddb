/*
 * Runs a local HTTP server that plays three marketplaces for tests. `start` makes the files, opens
 * the port and then fills in the answers, whose links need that port. Each request goes through
 * `answer`, which records it, notes what a client shouldn't have sent, and then takes the first
 * case that applies: a planted fault, a missing token, an expired link, a redirect or the content.
 * `getContent` finds the content, and `complete` fills in links, sizes and checksums while it is
 * serialized. Tests steer all this through `spoil`, `mend` and `expireLinks`.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import sharp from "sharp";
import ambientcg from "./marketplaces/ambientcg.json" with { type: "json" };
import polyhaven from "./marketplaces/polyhaven.json" with { type: "json" };
import sketchfab from "./marketplaces/sketchfab.json" with { type: "json" };
import { makeExr, makeHdr } from "./panoramas.ts";
import { makeZip } from "./zip.ts";

/** Query keys that each request may have. */
const knownKeys: [path: RegExp, keys: string[]][] = [
	[/^\/api\/af\/asset_list$/, ["q", "offset", "type"]],
	[/^\/api\/af\/implementation_list$/, ["id", "attribute"]],
	[/^\/assets$/, ["t"]],
	[
		/^\/v3\/search$/,
		[
			...["type", "q", "cursor", "downloadable", "animated", "staffpicked"],
			...["sort_by", "min_face_count", "max_face_count", "categories", "tags"],
		],
	],
	[/^\/oauth2\/authorize\/$/, ["state", "response_type", "client_id", "redirect_uri"]],
	[/^\/get\//, ["signature"]],
	[/^\/files\//, ["signature"]],
];

/** What can go wrong with an answer. */
const faults = {
	// Leaves the response open, so the client waits until it gives up or the server stops.
	silent: () => {},
	"silent in the middle": (response: ServerResponse, content: Buffer) => void response.write(content.subarray(0, 10)),
	"cut off": (response: ServerResponse, content: Buffer) => {
		// Promises the full length but sends nine tenths, 900 of 1,000 bytes, so the client can
		// tell that something is missing. The connection breaks 100 ms after the write is done,
		// which gives the bytes time to arrive.
		response.writeHead(200, { "Content-Length": content.length });
		response.write(content.subarray(0, content.length * 0.9), () => setTimeout(() => response.destroy(), 100));
	},
	// Unlike "cut off", this is a complete HTTP answer: no greater length is announced, and only
	// the content itself shows that half is gone.
	halved: (response: ServerResponse, content: Buffer) => void response.end(content.subarray(0, content.length / 2)),
	endless: (response: ServerResponse) => {
		const go = () => {
			while (!response.destroyed && response.write(Buffer.alloc(65_536, " "))) {
				// until the connection is full
			}
			// `write` returns false once the buffer is full, and the loop goes on when it has
			// emptied. After the client leaves, no "drain" follows and the writing ends.
			response.once("drain", go);
		};
		go();
	},
	trickling: (response: ServerResponse, content: Buffer) => {
		// Twenty pieces, one each 100 ms, so any content takes about two seconds: 1,000 bytes go
		// out as 50 at a time. Rounding up keeps a remainder from needing a further step.
		const step = Math.ceil(content.length / 20);
		let at = 0;
		const timer = setInterval(() => {
			response.write(content.subarray(at, at + step));
			at += step;
			if (at >= content.length) {
				clearInterval(timer);
				response.end();
			}
		}, 100);
	},
	"a web page": (response: ServerResponse) => void response.end("<!doctype html><h1>Sign in to the hotel's network</h1>"),
	"a circle": (response: ServerResponse) => void response.writeHead(302, { Location: response.req.url }).end(),
};

/** A status, or what the server does in place of answering. */
export type Fault = number | keyof typeof faults | ((response: ServerResponse, content: Buffer) => void);

/**
 * The path is relative to the working directory, so tests have to run from the root of the
 * repository. It is read as soon as the module loads.
 */
const model = readFileSync("packages/korvale-loaders/src/fixtures/box-textured.glb");

/** A model in one file, as one with side files. */
function spreadModel(name: string, image: string): Record<"gltf" | "bin" | "picture", Buffer> {
	// A GLB file has a header of 12 bytes, then the length and type of the JSON chunk, then the
	// JSON from byte 20. Another 8 bytes of chunk header precede the binary: with 1,000 bytes of
	// JSON it starts at 1,028.
	const length = model.readUInt32LE(12);
	const record = JSON.parse(model.toString("utf8", 20, 20 + length));
	const binary = model.subarray(28 + length);
	// Has to be read before the next line replaces the images, as that drops the reference to the
	// buffer view.
	const { byteOffset, byteLength } = record.bufferViews[record.images[0].bufferView];
	record.images = [{ uri: image }];
	record.buffers[0].uri = `${name}.bin`;
	// The picture's bytes also stay in the binary, so the offsets of the other buffer views remain
	// right.
	return { gltf: Buffer.from(JSON.stringify(record)), bin: binary, picture: binary.subarray(byteOffset, byteOffset + byteLength) };
}

const makeImage = (color: string, size = 64) => sharp({ create: { width: size, height: size, channels: 3, background: color } });

/** Orange above, dark below. */
const paintSky = (_: number, y: number) => (y < 16 ? ([1, 0.5, 0] as const) : ([0.02, 0.02, 0.1] as const));

/**
 * Stands in for the three services on a loopback port. As they do, it leads downloads to another host, and their links expire.
 * Nobody has asked the real ones: what it answers was written from what is known of them.
 */
export class Marketplaces {
	/** What was asked, in order: method, path and query. */
	readonly requests: string[] = [];
	/** Requests that nobody should have made. */
	readonly complaints: string[] = [];
	/** Who signs in gets it. */
	readonly token = "token-of-the-user-4711";
	/** By name. */
	readonly files = new Map<string, Buffer>();
	/**
	 * By path without the query, as `answer` looks them up.
	 */
	private readonly faults = new Map<string, Fault>();
	private readonly answers: Record<string, unknown> = {};
	private signature = 1;
	/**
	 * Links signed with a lower number than this are answered with 403.
	 */
	private oldestSignature = 1;
	private readonly server = createServer((request, response) => this.answer(request, response));

	get url(): string {
		return `http://127.0.0.1:${this.port}`;
	}

	/**
	 * Known only while the server listens: before `start` there is no address, and reading this or
	 * `url` throws.
	 */
	private get port(): number {
		return (this.server.address() as AddressInfo).port;
	}

	get urls(): Record<string, string> {
		const names = ["ambientcg", "polyhaven", "polyhavenPictures", "sketchfab", "sketchfabSite"];
		// One server plays them all, which works because their paths differ.
		return Object.fromEntries(names.map((name) => [name, this.url]));
	}

	/** For the environment of the application. */
	get environment(): Record<string, string> {
		return { MARKETPLACES: JSON.stringify(this.urls), SKETCHFAB_CLIENT_ID: "korvale" };
	}

	async start(): Promise<void> {
		await this.makeFiles();
		// Port 0 lets the system choose a free one, so several servers can run side by side.
		await new Promise<void>((resolve) => this.server.listen(0, "127.0.0.1", resolve));
		const written = JSON.stringify({ ...ambientcg, ...polyhaven, ...sketchfab });
		// Only now is the port known that the links in the answers need. They are replaced in the
		// text, wherever they are nested.
		Object.assign(this.answers, JSON.parse(written.replaceAll("SERVICE", this.url)));
		const models = Array.from({ length: 50 }, (_, index) => [`chair_${index}`, { name: `Chair ${index}`, tags: [] }]);
		// The query is part of the key, and `getContent` puts it together again. With the armchair
		// this makes 51 models.
		this.answers["/assets?t=models"] = { armchair: { name: "Armchair", tags: ["seat"] }, ...Object.fromEntries(models) };
	}

	private async makeFiles(): Promise<void> {
		const maps = { diff: "#806040", nor: "#8080ff", rough: "#c0c0c0", ao: "#ffffff", disp: "#808080" };
		for (const [name, color] of Object.entries(maps)) {
			// The names speak of 1k and 2k, but the pictures are 64 and 128 pixels wide: small,
			// yet different in size.
			this.files.set(`rock_${name}_1k.jpg`, await makeImage(color).jpeg().toBuffer());
			this.files.set(`rock_${name}_2k.jpg`, await makeImage(color, 128).jpeg().toBuffer());
		}
		const bricks = await makeImage("#a04020").png().toBuffer();
		this.files.set("bricks.png", bricks);
		this.files.set("chair.png", await makeImage("#604020", 256).png().toBuffer());
		// Holds the same bytes as bricks.png, which also serves as every thumbnail.
		this.files.set("Bricks076C_1K-PNG.zip", makeZip([{ name: "Bricks076C_1K-PNG_Color.png", data: bricks }]));
		this.files.set("evening_sky_1k.hdr", Buffer.from(makeHdr(64, 32, paintSky)));
		this.files.set("evening_sky_1k.exr", Buffer.from(makeExr(64, 32, paintSky)));
		const { gltf, bin, picture: image } = spreadModel("armchair", "textures/armchair_diff.png");
		this.files.set("armchair.gltf", gltf);
		this.files.set("armchair.bin", bin);
		this.files.set("armchair_diff.png", image);
		const scene = spreadModel("scene", "textures/wood_baseColor.png");
		const archived = { "scene.gltf": scene.gltf, "scene.bin": scene.bin, "textures/wood_baseColor.png": scene.picture };
		this.files.set("chair.zip", makeZip(Object.entries(archived).map(([name, data]) => ({ name, data }))));
		this.files.set("chair.usdz", makeZip([{ name: "chair.usdc", data: "PXR-USDC" }]));
	}

	/** What a request would bring, without asking. */
	read(url: string): unknown {
		// Goes straight to the content, so the request isn't recorded and faults, tokens and
		// expiry don't count. Content that isn't JSON makes the parsing throw.
		const { pathname, searchParams } = new URL(url);
		const content = this.getContent(pathname, searchParams);
		if (!content) {
			throw new Error("answered 404");
		}
		return JSON.parse(content.toString());
	}

	stop(): void {
		this.server.close();
		// `close` only refuses new connections. Those that a fault such as "silent" holds open
		// would otherwise keep the server alive.
		this.server.closeAllConnections();
	}

	/** From now on, until `mend`. */
	spoil(path: string, fault: Fault): void {
		// The path goes without host and query. A second fault for the same path replaces the
		// first.
		this.faults.set(path, fault);
	}

	mend(): void {
		this.faults.clear();
	}

	/** Links of earlier answers lead nowhere any more. */
	expireLinks(): void {
		// Both numbers rise together: after the first call they are 2, so links with signature 1
		// fail while answers made from now on carry 2.
		this.oldestSignature = ++this.signature;
	}

	private answer(request: IncomingMessage, response: ServerResponse): void {
		const { method, url = "/", headers } = request;
		this.requests.push(`${method} ${url}`);
		const { pathname, searchParams } = new URL(url, this.url);
		// A path that isn't in the list may have no query keys at all, so each one it brings is a
		// complaint.
		const keys = knownKeys.find(([path]) => path.test(pathname))?.[1] ?? [];
		// The user's browser opens these pages, so they come without the application's user agent.
		const isOwnBrowser = pathname.startsWith("/oauth2/") || pathname === "/favicon.ico";
		const wantsToken = pathname.endsWith("/download");
		if (!isOwnBrowser && headers["user-agent"] !== "korvale-editor") {
			this.complaints.push(`${url} came from "${headers["user-agent"]}"`);
		}
		// The token belongs only in requests for a download link. Sent anywhere else, it is noted
		// but the request is still answered.
		if (headers.authorization && !wantsToken) {
			this.complaints.push(`${url} came with the token`);
		}
		this.complaints.push(...[...searchParams.keys()].filter((key) => !keys.includes(key)).map((key) => `${url} has the key "${key}"`));

		const content = this.getContent(pathname, searchParams);
		// Faults come before the checks of token and signature, so a spoiled path fails in the
		// planted way whoever asks.
		const fault = this.faults.get(pathname);
		if (typeof fault === "number") {
			response.writeHead(fault).end();
		} else if (fault !== undefined) {
			// Where the path has no content, 1,000 spaces take its place, so that faults that cut
			// or delay still have something to send.
			(typeof fault === "string" ? faults[fault] : fault)(response, content ?? Buffer.alloc(1000, " "));
		} else if (wantsToken && headers.authorization !== `Bearer ${this.token}`) {
			response.writeHead(401).end();
		} else if (searchParams.has("signature") && Number(searchParams.get("signature")) < this.oldestSignature) {
			response.writeHead(403).end();
		} else if (pathname.startsWith("/get/")) {
			response.writeHead(302, { Location: `http://localhost:${this.port}${url.replace("/get/", "/files/")}` }).end();
		} else if (content) {
			response.writeHead(200, { "Content-Length": content.length }).end(content);
		} else {
			response.writeHead(404).end("<h1>Not found</h1>");
		}
	}

	private getContent(path: string, query: URLSearchParams): Buffer | undefined {
		if (path === "/oauth2/authorize/") {
			return Buffer.from(this.makeSignInPage(query));
		}
		const [, place, name = ""] = /^\/(files|get|asset_img\/thumbs)\/(.+)$/.exec(path) ?? [];
		if (place === "asset_img/thumbs") {
			return this.files.get("bricks.png");
		}
		// Of the services one has its lists of files in a folder of that name.
		const asked =
			this.answers[path] ?? this.answers[`${path}?t=${query.get("t")}`] ?? this.answers[`${path}?attribute=${query.get("attribute")}`];
		// Serialized anew for each request, so links carry the signature of that moment. A path
		// that matches neither an answer nor a file gives undefined, which becomes a 404.
		return asked ? Buffer.from(JSON.stringify(asked, (key, value) => this.complete(key, value))) : this.files.get(name);
	}

	/**
	 * Called by `JSON.stringify` for each value, a record before its members. So the file is
	 * looked up by the last part of the link while that has no signature yet, and the link is
	 * signed afterwards, when its turn comes.
	 */
	private complete(_key: string, value: unknown): unknown {
		const record = value as { url?: string; size?: unknown; md5?: unknown } | null;
		if (typeof value === "string" && value.startsWith(`${this.url}/get/`) && !value.includes("?")) {
			return `${value}?signature=${this.signature}`;
		}
		const content = record?.url && this.files.get(record.url.split("/").at(-1)!);
		if (!content) {
			return value;
		}
		// A copy, because the answers are kept for later requests and must keep their "REAL"
		// marks.
		const completed = { ...record };
		if (record.size === "REAL") {
			completed.size = content.length;
		}
		if (record.md5 === "REAL") {
			completed.md5 = createHash("md5").update(content).digest("hex");
		}
		return completed;
	}

	private makeSignInPage(query: URLSearchParams): string {
		const back = query.get("redirect_uri");
		// `get` has decoded the state, so it is encoded again: an "&" in it would otherwise end
		// the value early.
		const state = encodeURIComponent(query.get("state") ?? "");
		// The results stand after "#", as a browser keeps that part from the server. The links
		// cover consent, refusal, a state that isn't the one sent, and a return with neither token
		// nor error.
		return `<!doctype html><title>Sign in</title>
			<a href="${back}#access_token=${this.token}&state=${state}">Allow</a>
			<a href="${back}#error=access_denied&error_description=The+user+declined&state=${state}">Decline</a>
			<a href="${back}#access_token=${this.token}&state=other">Forge</a>
			<a href="${back}#state=${state}">Forget</a>`;
	}
}
