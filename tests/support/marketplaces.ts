import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { fileURLToPath } from "node:url";
import sharp from "sharp";
import { makeZip } from "./zip.ts";

type Answer = Record<string, unknown> | Buffer | null;

const box = fileURLToPath(new URL("../../packages/korvale-loaders/src/fixtures/box-textured.glb", import.meta.url));

const makePicture = (color: string, size = 64) => sharp({ create: { width: size, height: size, channels: 3, background: color } });

/** Stands in for the three services on a loopback port. Nobody has asked the real ones while these answers were written. */
export class Marketplaces {
	/** What was asked, in order: method, path and query. */
	readonly requests: string[] = [];
	/** Path → another answer than the usual one. */
	readonly special = new Map<string, (response: ServerResponse) => void>();
	private readonly _files = new Map<string, Buffer>();
	private readonly _server = createServer((request, response) => void this._answer(request, response));

	get address(): string {
		return `http://127.0.0.1:${(this._server.address() as AddressInfo).port}`;
	}

	/** For the environment of the application. */
	get environment(): Record<string, string> {
		const names = ["ambientcg", "polyhaven", "polyhavenPictures", "sketchfab", "sketchfabSite"];
		return { MARKETPLACES: JSON.stringify(Object.fromEntries(names.map((name) => [name, this.address]))) };
	}

	async start(): Promise<void> {
		const maps = { Diffuse: "#806040", nor_gl: "#8080ff", Rough: "#c0c0c0", AO: "#ffffff", Displacement: "#808080" };
		for (const [name, color] of Object.entries(maps)) {
			this._files.set(`/files/rock_${name}_1k.jpg`, await makePicture(color).jpeg().toBuffer());
		}
		this._files.set("/asset_img/thumbs/rock_floor.png", await makePicture("#806040", 256).png().toBuffer());
		this._files.set("/get/Bricks_1K.zip", makeZip([{ name: "Bricks_1K_Color.png", data: await makePicture("#a04020").png().toBuffer() }]));
		await new Promise<void>((resolve) => this._server.listen(0, "127.0.0.1", resolve));
	}

	stop(): void {
		this._server.close();
		this._server.closeAllConnections();
	}

	private async _answer({ url = "/", method, headers }: IncomingMessage, response: ServerResponse): Promise<void> {
		this.requests.push(`${method} ${url}`);
		const { pathname, searchParams } = new URL(url, this.address);
		const special = this.special.get(pathname);
		if (special) {
			special(response);
			return;
		}
		const answer = this._files.get(pathname) ?? this._getRecord(pathname, searchParams, headers.authorization);
		if (!answer) {
			response.writeHead(404).end("<h1>Not found</h1>");
		} else if (Buffer.isBuffer(answer)) {
			response.writeHead(200, { "Access-Control-Allow-Origin": "*" }).end(answer);
		} else {
			response.writeHead(200, { "Content-Type": "application/json" }).end(JSON.stringify(answer));
		}
	}

	private _getRecord(path: string, query: URLSearchParams, authorization: string | undefined): Answer {
		switch (path) {
			case "/assets":
				return query.get("t") === "textures"
					? {
							rock_floor: { name: "Rock Floor", authors: { "Ada Stone": "All" }, tags: ["rock", "outdoor"], type: 1, dimensions: null },
							plain: { name: "Plain Wall", authors: { "Ada Stone": "All" }, tags: null },
						}
					: {};
			case "/info/rock_floor":
				return { name: "Rock Floor", authors: { "Ada Stone": "All" }, tags: ["rock", "outdoor"], description: "Worn stones." };
			case "/files/rock_floor":
				return Object.fromEntries(
					["Diffuse", "nor_gl", "Rough", "AO", "Displacement"].map((map) => {
						const file = this._files.get(`/files/rock_${map}_1k.jpg`)!; // made at the start
						const md5 = createHash("md5").update(file).digest("hex");
						return [map, { "1k": { jpg: { url: `${this.address}/files/rock_${map}_1k.jpg`, size: file.length, md5 } } }];
					}),
				);
			case "/api/af/asset_list":
				return { assets: [{ id: "Bricks", data: bricks }] };
			case "/api/af/implementation_list": {
				const download = { download_query: { uri: `${this.address}/get/Bricks_1K.zip` } };
				const data = { "fetch.download": download, store: { bytes: null }, format: { extension: ".zip" } };
				return { implementations: [{ id: "Bricks_1K_ZIP", components: [{ data }] }] };
			}
			case "/v3/search":
				return { results: [chair], cursors: { next: null } };
			case "/v3/models/chair":
				return chair;
			case "/v3/models/chair/download":
				return authorization === "Bearer secret" ? { gltf: { url: `${this.address}/chair.zip`, size: 1 } } : null;
			case "/chair.zip":
				return makeZip([{ name: "chair.glb", data: readFileSync(box) }]);
			default:
				return null;
		}
	}
}

const bricks = {
	text: { title: "Bricks", description: null },
	preview_image_thumbnail: { uris: {} },
	implementation_list_query: { parameters: [{ id: "attribute", choices: [{ value: "1K-PNG" }] }] },
};

const chair = {
	uid: "chair",
	name: "Chair",
	user: { displayName: "Bo" },
	license: { label: "CC BY" },
	tags: [],
	viewerUrl: "https://example.com/chair",
};
