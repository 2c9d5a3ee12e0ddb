/*
 * Checks the three marketplace providers through the context they are built with: `getJson` is
 * replaced, settings live in a variable and opened addresses are collected. Most tests call
 * `setUp` with handwritten answers and compare the results, and some also the requests that were
 * sent. The last test takes the answers of `services`, replaces one value at a time, and repeats a
 * search, a look at the details and a listing of files. `services` has to be started before that
 * and stopped at the end.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Marketplaces } from "../../../tests/support/marketplaces.ts";
import { type MarketplaceProvider, type ProviderContext, readServiceUrls } from "../provider.ts";
import type { MarketplaceFilters } from "../records.ts";
import { AmbientCGProvider } from "./ambientcg.ts";
import { PolyHavenProvider } from "./polyhaven.ts";
import { SketchfabProvider } from "./sketchfab.ts";

const services = new Marketplaces();
beforeAll(() => services.start());
afterAll(() => services.stop());

/**
 * The providers of one call share one settings object, since `read` and `write` ignore the
 * provider's id. A new call starts with empty settings, which keeps one test's token out of the
 * next.
 */
function createProviders(getJson: ProviderContext["getJson"], urls: Record<string, string>) {
	let stored: Record<string, unknown> = {};
	const opened: string[] = [];
	const context: ProviderContext = {
		getJson,
		urls,
		settings: { read: () => stored, write: (_, settings) => void (stored = settings) },
		signIn: { clientIds: { sketchfab: "us" }, listen: async () => {}, openUrl: (url) => void opened.push(url) },
	};
	return {
		opened,
		ambientcg: new AmbientCGProvider(context),
		polyhaven: new PolyHavenProvider(context),
		sketchfab: new SketchfabProvider(context),
	};
}

/** Path → what the service answers; every request is noted. "a:" stands for "https://a.test". */
function setUp(answers: Record<string, unknown>) {
	const requests: string[] = [];
	const sentHeaders: (Record<string, string> | undefined)[] = [];
	const getJson = async (address: string, headers?: Record<string, string>) => {
		const url = address.replace(/^https:\/\/(\w)\.test/, "$1:");
		requests.push(url);
		sentHeaders.push(headers);
		// An answer under the full address wins over one under the bare path. The bare path
		// therefore serves every query that has no answer of its own.
		const answer = answers[url] ?? answers[url.split("?")[0]!];
		if (answer === undefined) {
			throw new Error("answered 404");
		}
		return answer;
	};
	// The keys are the names under which providers look up their addresses, the values the hosts
	// in this test.
	const names = { ambientcg: "a", polyhaven: "p", polyhavenPictures: "cdn", sketchfab: "s", sketchfabSite: "site" };
	const urls = Object.fromEntries(Object.entries(names).map(([name, host]) => [name, `https://${host}.test`]));
	return { requests, sentHeaders, ...createProviders(getJson, urls) };
}

/**
 * 100 rows make a full page of ambientCG: at offset 100 the next token is "200". A slice from 97
 * leaves 3 rows, so offset 200 ends at a total of 203.
 */
const manyRows = Array.from({ length: 100 }, (_, index) => ({ id: `a${index}`, data: {} }));
/**
 * With 45 assets, the page that starts at 40 holds the last five, so no token follows.
 */
const manyAssets = Object.fromEntries(Array.from({ length: 45 }, (_, index) => [`rock_${index}`, { name: `Rock ${index}` }]));
/**
 * The empty `type` must not show up in the request, which is expected to be just "t=models".
 */
const defaults = { type: "", assetType: "models" };

// Each row holds a title, the provider, the service's answer, the arguments of `search`, the only
// request expected and a part of the result. For Sketchfab, a numeric token allows a total on the
// last page (24 + 1 row = 25), while "abc" says nothing about the position and leaves it
// undefined.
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
		"by a part of the author's name",
		"polyhaven",
		{
			chair: { name: "Chair", authors: { "Oak Studio": "All" } },
			lamp: { name: "Lamp", authors: { "Elm Studio": "All" } },
			table: { name: "Table" },
		},
		["oak s"],
		"p:/assets?t=models",
		{ totalCount: 1, assets: [{ id: "chair" }] },
	],
	[
		"each word may stand elsewhere",
		"polyhaven",
		{ chair: { name: "Chair 1", tags: ["wood", "old"] }, stool: { name: "Chair 2", tags: ["new"] } },
		["old  chair"],
		"p:/assets?t=models",
		{ totalCount: 1, assets: [{ id: "chair" }] },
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
	// The answer is stored under the expected request, query included, so a request that differs
	// in one parameter fails like a 404.
	const { requests, ...providers } = setUp({ [request]: answer });
	expect(await providers[id].search(query, token, filters)).toMatchObject(result);
	expect(requests).toEqual([request]);
});

// In each answer only "good" has both a usable id and a readable row. "CON" is refused although it
// looks harmless, because Windows reserves that name for a device. Poly Haven's "good" has a
// number as its name and is still kept.
test.each([
	["ambientcg", "a:/api/af/asset_list", { assets: [{ id: "../../x", data: {} }, { id: "a" }, null, { id: "good", data: {} }] }],
	["polyhaven", "p:/assets", { "../x": { name: "X" }, b: null, CON: { name: "C" }, good: { name: 3 } }],
	["sketchfab", "s:/v3/search", { results: [{ uid: "a/b" }, {}, 5, { uid: "good" }] }],
] as const)("unreadable assets of %s cost themselves, an unreadable answer the search", async (id, url, answer) => {
	expect((await setUp({ [url]: answer })[id].search("")).assets.map(({ id }) => id)).toEqual(["good"]);
	// The second value serves all three services: whichever list a provider reads, it finds
	// entries but none it can use. That has to reject instead of looking like a search without
	// results.
	for (const changed of [[], { assets: [{}], results: [{}], "../x": {} }]) {
		await expect(setUp({ [url]: changed })[id].search("")).rejects.toThrow(/has changed/);
	}
});

// The cases are a missing list, an empty one, text that isn't JSON, JSON that isn't an object, and
// an address that isn't text.
test.each([undefined, "", "{polyhaven: 'https://a.test'}", "null", "[5]", '{"polyhaven": 5}'])(
	"with %j as the list of addresses searches and signing in fail, and say where it stands",
	async (text) => {
		// Reading a bad list must not throw here, because the providers are still created. The
		// error comes once an address is needed; for `login` that is after the client id has been
		// found.
		const { polyhaven, sketchfab } = createProviders(async () => ({}), readServiceUrls(text));
		await expect(polyhaven.search("")).rejects.toThrow(/Poly Haven .* MARKETPLACES/);
		await expect(sketchfab.login()).rejects.toThrow(/Sketchfab .* MARKETPLACES/);
	},
);

test("the choices of ambientCG stand in the order of its list, whatever answers first", async () => {
	const download = (uri: string, extension: string) => ({
		implementations: [{ id: "x_ZIP", components: [{ data: { "fetch.download": { download_query: { uri } }, format: { extension } } }] }],
	});
	// A value is split into quality and type, so "1K-JPG" and "1K-USDZ" both end up under "1K".
	// "none" has no implementations and leaves no choice behind.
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
	// The service gave no extension for this file, so ".zip" is filled in, and the relative "u2"
	// is completed with the service's address. A USDZ file is stored as it is instead of being
	// unpacked.
	expect(ambientcg.getFilesToDownload(details, "2K", "PNG")).toMatchObject([
		{ url: "https://a.test/u2", path: "B_2K_PNG.zip", extract: true },
	]);
	expect(ambientcg.getFilesToDownload(details, "1K", "USDZ")).toMatchObject([{ path: "B_1K_USDZ.usdz", extract: false }]);
	// The list is answered whatever the query, so this request gets a list with only B in it,
	// which must not pass for C.
	await expect(ambientcg.getAssetDetails("C")).rejects.toThrow("Asset not found: C");
});

test("Poly Haven offers files with what belongs to them, and maps as sets", async () => {
	const file = (url: string, include?: object) => ({ url, size: 5, md5: "m", include });
	// The order here differs from the expected one on purpose of the check: "8k" precedes "1k" and
	// blend precedes gltf. `Diffuse` and `nor_gl` are single maps, which are gathered into one set
	// per image format.
	const files = {
		blend: { "1k": { blend: file("m1.blend") } },
		gltf: { "8k": { gltf: file("m8.gltf") }, "1k": { gltf: file("m1.gltf", { "textures/a.jpg": file("a.jpg"), ".git/a": file("a") }) } },
		Diffuse: { "1k": { jpg: file("d.jpg"), png: file("d.png?signature=a.b") } },
		nor_gl: { "1k": { jpg: file("n.jpg"), png: file("http://127.0.0.1:8315/json") } },
	};
	const { polyhaven } = setUp({
		"p:/info/wall": { name: "A/Wall", authors: { "Oak Studio": "All", "Elm Studio": "Some" } },
		"p:/files/wall": files,
	});
	const details = await polyhaven.getAssetDetails("wall");
	expect(details).toMatchObject({ author: "Oak Studio, Elm Studio", license: "CC0", description: "A beautiful 3D model: A/Wall" });
	expect(Object.entries(details.downloadOptions!).map(([quality, types]) => [quality, Object.keys(types)])).toEqual([
		["1k", ["gltf", "blend", "JPG Textures", "PNG Textures"]],
		["8k", ["gltf"]],
	]);
	const paths = (type: string) => polyhaven.getFilesToDownload(details, "1k", type).map(({ path }) => path);
	// The main file is named after the asset's id, and included files keep their folders. The
	// leading dot of ".git" becomes an underscore, so a download can't write into a repository's
	// own folder.
	expect(paths("gltf")).toEqual(["wall.gltf", "textures/a.jpg", "_git/a"]);
	// The slash in "A/Wall" is replaced, or the name would open a folder.
	expect(paths("JPG Textures")).toEqual(["A_Wall_diffuse.jpg", "A_Wall_nor_gl.jpg"]);
	expect(paths("PNG Textures"), "an address on this computer is none of a file").toEqual(["A_Wall_diffuse.png"]);
});

test("users who have signed in may load models; their token is only sent to the service", async () => {
	const { sketchfab, opened, requests, sentHeaders } = setUp({
		"s:/v3/models/chair": { uid: "chair", name: "Chair" },
		"s:/v3/models/chair/download": { gltf: { url: "u", size: 1 }, usdz: null },
	});
	expect((await sketchfab.getAssetDetails("chair")).downloadOptions).toEqual({});
	await sketchfab.login();
	// The state is random, so it has to be read from the address that `login` opened.
	const state = new URL(opened[0]!).searchParams.get("state")!;
	// This failed attempt uses up the pending state, which is why the right one fails on the next
	// line and a second `login` is needed.
	expect(() => sketchfab.finishSignIn("korvale-editor://x#state=other&access_token=t")).toThrow("invalid state");
	expect(() => sketchfab.finishSignIn(`korvale-editor://x#state=${state}&access_token=t`)).toThrow("invalid state"); // it counts once
	await sketchfab.login();
	sketchfab.finishSignIn(`korvale-editor://x#state=${new URL(opened[1]!).searchParams.get("state")}&access_token=t`);
	expect(sketchfab.isAuthenticated).toBe(true);
	// Forgets the earlier requests, so that the headers compared below belong to one call of
	// `getAssetDetails`.
	requests.length = sentHeaders.length = 0;
	const { downloadOptions } = await sketchfab.getAssetDetails("chair");
	expect(Object.keys(downloadOptions!["Default"]!)).toEqual(["gltf"]);
	// The model is asked for without the token, even when signed in; only the request for the
	// download links carries it.
	expect(sentHeaders).toEqual([undefined, { Authorization: "Bearer t" }]);
});

/** Every path to a value of an answer; the first is to the answer itself. */
const listPaths = (value: unknown): string[][] => [
	[],
	...Object.entries(typeof value === "object" ? (value ?? {}) : {}).flatMap(([key, inner]) =>
		listPaths(inner).map((path) => [key, ...path]),
	),
];

/**
 * Returns a copy of the answer with one value replaced: `{ a: [1] }` with the path `["a", "0"]`
 * and null gives `{ a: [null] }`. An empty path replaces the whole answer.
 */
function change(answer: unknown, path: string[], value: unknown): unknown {
	if (path.length === 0) {
		return value;
	}
	// The caller uses the same answer for the next value, so it must stay unchanged.
	const changed = structuredClone(answer) as Record<string, unknown>;
	const holder = path.slice(0, -1).reduce<Record<string, unknown>>((value, key) => value[key] as Record<string, unknown>, changed);
	holder[path.at(-1)!] = value;
	return changed;
}

/**
 * Wrong types, empty values, a path that climbs out of its folder, and links with schemes that
 * must not reach a page.
 */
const strange = [undefined, null, 5, "", "../../x", "javascript:alert(1)", "file:///etc/passwd", [], {}, [null], true];

/** Searches, looks at an asset and lists its files, as a user does. */
async function visitAll(provider: MarketplaceProvider, id: string, filters: MarketplaceFilters) {
	const { assets } = await provider.search("", undefined, filters);
	const details = await provider.getAssetDetails(id);
	const choices = Object.entries(details.downloadOptions ?? {}).flatMap(([quality, types]) =>
		Object.keys(types).map((type) => [quality, type]),
	);
	// The details join the search results, so both go through the same checks.
	return { rows: [...assets, details], files: choices.flatMap(([quality, type]) => provider.getFilesToDownload(details, quality!, type!)) };
}

test.each([
	["ambientcg", "Bricks076C", {}],
	["polyhaven", "rock_floor", { assetType: "textures" }],
	["polyhaven", "armchair", {}],
	["sketchfab", "f00d4711", {}],
] as const)("whatever %s changes in its answers for %s, rows stay sound or the failure names the service", async (name, id, filters) => {
	// The first, unchanged run notes which addresses the provider asks for; only their answers are
	// altered afterwards.
	const asked = new Set<string>();
	const note = async (url: string) => {
		asked.add(url);
		return services.read(url);
	};
	// Each run gets a new provider, so nothing remembered from one answer hides a change in the
	// next. The token makes Sketchfab ask for its download links too.
	const signedIn = (getJson: ProviderContext["getJson"]) => {
		const provider = createProviders(getJson, services.urls)[name];
		provider.onSettingChanged("token", services.token);
		return provider;
	};
	const usual = await visitAll(signedIn(note), id, filters);
	// Without files, the checks of their addresses and sizes would pass without testing anything.
	expect(usual.files.length).toBeGreaterThan(0);
	const isUrl = (value: unknown) => value === undefined || String(value).startsWith(services.url);
	let failures = 0;
	for (const url of asked) {
		const answer = services.read(url);
		// Of fifty equal rows the first tells enough.
		for (const path of listPaths(answer).filter(([key]) => !key?.startsWith("chair_"))) {
			for (const value of strange) {
				// One value of one answer is changed at a time; the other answers stay as usual.
				const getJson = async (other: string) => (other === url ? change(answer, path, value) : services.read(other));
				try {
					const { rows, files } = await visitAll(signedIn(getJson), id, filters);
					for (const { name, thumbnailUrl, marketplaceUrl, tags = [] } of rows) {
						expect([typeof name, isUrl(thumbnailUrl), isUrl(marketplaceUrl)]).toEqual(["string", true, true]);
						expect(tags.every((tag) => typeof tag === "string")).toBe(true);
					}
					expect(files.every(({ url, size }) => isUrl(url) && (size === undefined || size >= 0))).toBe(true);
				} catch (error) {
					failures++;
					// A failed `expect` from the block above lands here as well. Its message
					// doesn't match the pattern, so it still fails the test.
					expect((error as Error).message, `${url} ${path} ${value}`).toMatch(/has changed: |^Asset not found|is not available/);
				}
			}
		}
	}
	// Shows that some changes were noticed, and so that the messages above were really compared.
	expect(failures).toBeGreaterThan(0);
});
