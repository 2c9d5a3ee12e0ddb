import { expect, test } from "vitest";
import type { SettingsStore } from "../provider.ts";
import type { MarketplaceFilters } from "../records.ts";
import { AmbientCGProvider } from "./ambientcg.ts";
import { PolyHavenProvider } from "./polyhaven.ts";
import { SketchfabProvider } from "./sketchfab.ts";

/** Path → what the service answers; every request is noted. */
function setUp(answers: Record<string, unknown>) {
	const requests: string[] = [];
	const sentHeaders: (Record<string, string> | undefined)[] = [];
	const web = {
		async getJson(url: string, headers?: Record<string, string>) {
			requests.push(url);
			sentHeaders.push(headers);
			const answer = answers[url] ?? answers[url.split("?")[0]!];
			if (answer === undefined) {
				throw new Error("answered 404");
			}
			return answer;
		},
	};
	let stored: Record<string, unknown> = {};
	const store: SettingsStore = { read: () => stored, write: (_, settings) => void (stored = settings) };
	const opened: string[] = [];
	const signIn = { clientId: "us", site: "site:", window: { listen: async () => {}, openUrl: (url: string) => void opened.push(url) } };
	return {
		requests,
		sentHeaders,
		opened,
		ambientcg: new AmbientCGProvider(web, "a:", store),
		polyhaven: new PolyHavenProvider(web, "p:", store, "cdn:"),
		sketchfab: new SketchfabProvider(web, "s:", store, signIn),
	};
}

const manyRows = Array.from({ length: 100 }, (_, index) => ({ id: `a${index}`, data: {} }));
const manyAssets = Object.fromEntries(Array.from({ length: 45 }, (_, index) => [`rock_${index}`, { name: `Rock ${index}` }]));
const defaults = { type: "", assetType: "models" };

test.each<[string, "ambientcg" | "polyhaven" | "sketchfab", unknown, [string, string?, MarketplaceFilters?], string, object]>([
	[
		"a full page has a next one",
		"ambientcg",
		{ assets: manyRows },
		["a b", "100"],
		"a:/api/af/asset_list?q=a+b&offset=100",
		{ nextPageToken: "200" },
	],
	[
		"a shorter page is the last",
		"ambientcg",
		{ assets: manyRows.slice(97) },
		["", "200", { type: "HDRI" }],
		"a:/api/af/asset_list?q=&offset=200&type=HDRI",
		{ totalCount: 203 },
	],
	[
		"the list is cut into pages here",
		"polyhaven",
		manyAssets,
		["ROCK", "40", defaults],
		"p:/assets?t=models",
		{ totalCount: 45, nextPageToken: undefined },
	],
	[
		"tokens of any kind",
		"sketchfab",
		{ results: [{ uid: "x" }], cursors: { next: "cD0y" } },
		["", "abc"],
		"s:/v3/search?type=models&q=&cursor=abc",
		{ nextPageToken: "cD0y", totalCount: undefined },
	],
	[
		"every filter, and zero as a number",
		"sketchfab",
		{ results: [{ uid: "x" }] },
		[
			"car",
			"24",
			{
				downloadable: true,
				animated: false,
				sortBy: "-likeCount",
				minFaceCount: 0,
				maxFaceCount: undefined,
				tags: ["pbr", "low"],
				categories: [],
			},
		],
		"s:/v3/search?type=models&q=car&cursor=24&downloadable=true&sort_by=-likeCount&min_face_count=0&tags=pbr%2Clow",
		{ totalCount: 25 },
	],
])("a search: %s", async (_, id, answer, [query, token, filters], request, result) => {
	const { requests, ...providers } = setUp({ [request]: answer });
	expect(await providers[id].search(query, token, filters)).toMatchObject(result);
	expect(requests).toEqual([request]);
});

test.each([
	["ambientcg", "a:/api/af/asset_list", { assets: [{ id: "../../x", data: {} }, { id: "a" }, null, { id: "good", data: {} }] }],
	["polyhaven", "p:/assets", { "../x": { name: "X" }, b: null, c: { name: 3 }, good: { name: "Good" } }],
	["sketchfab", "s:/v3/search", { results: [{ uid: "a/b" }, {}, 5, { uid: "good" }] }],
] as const)("unreadable assets of %s cost themselves, an unreadable answer the search", async (id, url, answer) => {
	expect((await setUp({ [url]: answer })[id].search("")).assets.map(({ id }) => id)).toEqual(["good"]);
	await expect(setUp({ [url]: [] })[id].search("")).rejects.toThrow(/has changed/);
});

test("the choices of ambientCG stand in the order of its list, whatever answers first", async () => {
	const download = (uri: string, extension: string) => ({
		implementations: [{ id: "x_ZIP", components: [{ data: { "fetch.download": { download_query: { uri } }, format: { extension } } }] }],
	});
	const choices = ["1K-JPG", "2K-PNG", "1K-USDZ", "none"].map((value) => ({ value }));
	const data = { text: { title: "Brick" }, implementation_list_query: { parameters: [{ id: "attribute", choices }] } };
	const { ambientcg } = setUp({
		"a:/api/af/asset_list": { assets: [{ id: "B", data }] },
		"a:/api/af/implementation_list?id=B&attribute=1K-JPG": download("u1", ".zip"),
		"a:/api/af/implementation_list?id=B&attribute=2K-PNG": download("u2", ""),
		"a:/api/af/implementation_list?id=B&attribute=1K-USDZ": download("u3", ""),
		"a:/api/af/implementation_list?id=B&attribute=none": { implementations: [] },
	});
	const details = await ambientcg.getAssetDetails("B");
	expect(Object.entries(details.downloadOptions!).map(([quality, types]) => [quality, Object.keys(types)])).toEqual([
		["1K", ["JPG", "USDZ"]],
		["2K", ["PNG"]],
	]);
	expect(ambientcg.getFilesToDownload(details, "2K", "PNG")).toMatchObject([{ url: "u2", path: "B_2K_PNG.zip", extract: true }]);
	expect(ambientcg.getFilesToDownload(details, "1K", "USDZ")).toMatchObject([{ path: "B_1K_USDZ.usdz", extract: false }]);
	await expect(ambientcg.getAssetDetails("C")).rejects.toThrow("Asset not found: C");
});

test("Poly Haven offers files with what belongs to them, and maps as sets", async () => {
	const file = (url: string, include?: object) => ({ url, size: 5, md5: "m", include });
	const files = {
		gltf: { "8k": { gltf: file("m8.gltf") }, "1k": { gltf: file("m1.gltf", { "textures/a.jpg": file("a.jpg"), "../b.jpg": null }) } },
		Diffuse: { "1k": { jpg: file("http://x/d.jpg"), png: file("http://x/d.png") } },
		nor_gl: { "1k": { jpg: file("http://x/n.jpg") } },
	};
	const { polyhaven } = setUp({ "p:/info/wall": { name: "A/Wall", authors: { Ada: "All", Bo: "Some" } }, "p:/files/wall": files });
	const details = await polyhaven.getAssetDetails("wall");
	expect(details).toMatchObject({ author: "Ada, Bo", license: "CC0", description: "A beautiful 3D model: A/Wall" });
	expect(Object.entries(details.downloadOptions!).map(([quality, types]) => [quality, Object.keys(types)])).toEqual([
		["1k", ["gltf", "JPG Textures", "PNG Textures"]],
		["8k", ["gltf"]],
	]);
	const paths = (type: string) => polyhaven.getFilesToDownload(details, "1k", type).map(({ path }) => path);
	expect(paths("gltf")).toEqual(["wall.gltf", "textures/a.jpg"]);
	expect(paths("JPG Textures")).toEqual(["A_Wall_diffuse.jpg", "A_Wall_nor_gl.jpg"]);
});

test("who has signed in may load models; the token goes to nobody else", async () => {
	const { sketchfab, opened, requests, sentHeaders } = setUp({
		"s:/v3/models/chair": { uid: "chair", name: "Chair" },
		"s:/v3/models/chair/download": { gltf: { url: "u", size: 1 }, usdz: null },
	});
	expect((await sketchfab.getAssetDetails("chair")).downloadOptions).toEqual({});
	await sketchfab.login();
	const state = new URL(opened[0]!).searchParams.get("state")!;
	expect(() => sketchfab.finishSignIn("korvale-editor://x#state=other&access_token=t")).toThrow("invalid state");
	expect(() => sketchfab.finishSignIn(`korvale-editor://x#state=${state}&access_token=t`)).toThrow("invalid state"); // it counts once
	await sketchfab.login();
	sketchfab.finishSignIn(`korvale-editor://x#state=${new URL(opened[1]!).searchParams.get("state")}&access_token=t`);
	expect(sketchfab.isAuthenticated).toBe(true);
	requests.length = sentHeaders.length = 0;
	const { downloadOptions } = await sketchfab.getAssetDetails("chair");
	expect(Object.keys(downloadOptions!["Default"]!)).toEqual(["gltf"]);
	expect(sentHeaders).toEqual([undefined, { Authorization: "Bearer t" }]);
});
