/*
 * Moves files in a project folder on disk with moveAssets and checks that a glTF model still
 * reaches the same buffer and picture. Two kits, city and farm, hold files of the same relative
 * names with different contents, so a name that leads to the wrong kit shows in what is read. Rows
 * of the first table pass their moves in one call, those of the second in one call per move, and
 * files are compared only after the rewriting has ended.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { files } from "../../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { project, startWithOpenProject, trouble } from "../../../tests/support/scene-folder.ts";
import { listNamedFiles } from "../../loader/named-files.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { findUsers } from "../asset-references.ts";
import { moveAssets } from "./move-assets.ts";
import { waitForRewriting } from "./rewrite-references.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

const inAssets = (path: string) => join(project(), "assets", path);

function write(path: string, content: string) {
	mkdirSync(dirname(inAssets(path)), { recursive: true });
	writeFileSync(inAssets(path), content);
}

/**
 * The space before each colon isn't what JSON.stringify would write, so comparing the whole text
 * also shows that nothing but the names changes. The data URI and the web address must stay as
 * they are, though the latter ends in the buffer's name.
 */
const car = (buffer: string, image: string) => `{
    "asset" : { "version" : "2.0" },
    "buffers" : [{ "byteLength" : 1, "uri" : "${buffer}" }],
    "images" : [{ "uri" : "${image}" }, { "uri" : "data:image/png;base64,AA==" }, { "uri" : "https://example.org/car.bin" }]
}
`;

startWithOpenProject();
beforeEach(() => {
	// Names in a model are percent-encoded, those on disk are not: `%20` is the space in "my
	// colors", and `%23` the "#" of "all#1.png", which would start a fragment in a URI.
	write("city/cars/car.gltf", car("car.bin", "../my%20colors/all%231.png"));
	write("city/cars/car.bin", "the car's");
	write("city/my colors/all#1.png", "the city's");
	// Another kit has files of the same names.
	write("farm/tools/car.bin", "the farm's");
	write("farm/my colors/all#1.png", "the farm's");
});

/**
 * In the third row, the model goes from city/cars to farm/tools, so "car.bin" has to become
 * "../../city/cars/car.bin". Left as it was, it would find the farm's file.
 */
const cases: [what: string, moves: [from: string, to: string][], model: string, text: string][] = [
	[
		"a texture of it gets another name",
		[["city/my colors/all#1.png", "city/my colors/50% blue.png"]],
		"city/cars/car.gltf",
		car("car.bin", "../my%20colors/50%25%20blue.png"),
	],
	["the folder of its textures moves", [["city/my colors", "colors"]], "city/cars/car.gltf", car("car.bin", "../../colors/all%231.png")],
	[
		"it moves alone, to where another kit has files of the same names",
		[["city/cars/car.gltf", "farm/tools/car.gltf"]],
		"farm/tools/car.gltf",
		car("../../city/cars/car.bin", "../../city/my%20colors/all%231.png"),
	],
	[
		"it moves with its data",
		[
			["city/cars/car.gltf", "car.gltf"],
			["city/cars/car.bin", "car.bin"],
		],
		"car.gltf",
		car("car.bin", "city/my%20colors/all%231.png"),
	],
	["its whole kit moves", [["city", "farm/city"]], "farm/city/cars/car.gltf", car("car.bin", "../my%20colors/all%231.png")],
];

function open() {
	const { editor, lines } = createSceneEditor({ projectPath: projectConfiguration.path });
	return {
		async move(...pairs: [from: string, to: string][]) {
			const moves = pairs.map(([from, to]) => ({ from: inAssets(from), to: inAssets(to) }));
			// A move that fails doesn't reject the promise but is in the returned list, so the
			// list has to be checked.
			expect(await moveAssets(editor, moves)).toEqual([]);
		},
		async expectModel(path: string, text: string) {
			await waitForRewriting(project());
			expect(readFileSync(inAssets(path), "utf8")).toBe(text);
			// The right text isn't enough: the contents tell which kit's files the names lead to.
			// Only the buffer and the first image are expected, as the other two images name no
			// file.
			const found = [...(await listNamedFiles(inAssets(path))).values()].map((path) => path && readFileSync(path, "utf8"));
			expect(found).toEqual(["the car's", "the city's"]);
			expect(trouble(lines)).toEqual([]);
		},
	};
}

test.each(cases)("a model finds its files when %s", async (_, pairs, model, text) => {
	const { move, expectModel } = open();
	await move(...pairs);
	await expectModel(model, text);
});

/**
 * Here a model can move while its text is out of date. In the first row it still says
 * "all%231.png" when it moves; readMovedModels takes that path through the recorded moves to
 * "blue.png" and then writes it relative to the new folder.
 */
const quickCases: typeof cases = [
	[
		"its texture gets another name, then it moves",
		[
			["city/my colors/all#1.png", "city/my colors/blue.png"],
			["city/cars/car.gltf", "car.gltf"],
		],
		"car.gltf",
		car("city/cars/car.bin", "city/my%20colors/blue.png"),
	],
	[
		"it moves, then its texture gets another name",
		[
			["city/cars/car.gltf", "car.gltf"],
			["city/my colors/all#1.png", "city/my colors/blue.png"],
		],
		"car.gltf",
		car("city/cars/car.bin", "city/my%20colors/blue.png"),
	],
	[
		"the folder of its textures gets another name, then that of its whole kit",
		[
			["city/my colors", "city/colors"],
			["city", "town"],
		],
		"town/cars/car.gltf",
		car("car.bin", "../colors/all%231.png"),
	],
	[
		"its data move, then its folder, to where another kit has files of the same names",
		[
			["city/cars/car.bin", "car.bin"],
			["city/cars", "farm/cars"],
		],
		"farm/cars/car.gltf",
		car("../../car.bin", "../../city/my%20colors/all%231.png"),
	],
	[
		"its texture gets another name, then both move, then the texture has its first name again",
		[
			["city/my colors/all#1.png", "city/my colors/blue.png"],
			["city", "town"],
			["town/my colors/blue.png", "town/my colors/all#1.png"],
		],
		"town/cars/car.gltf",
		car("car.bin", "../my%20colors/all%231.png"),
	],
];

test.each(quickCases)("a model finds its files when, before any file was updated, %s", async (_, pairs, model, text) => {
	const { move, expectModel } = open();
	for (const pair of pairs) {
		await move(pair);
	}
	await expectModel(model, text);
});

test("a model that moves while files are updated isn't taken for one of the kit to which it comes", async () => {
	const { move, expectModel } = open();
	await move(["farm/my colors/all#1.png", "farm/my colors/green.png"]);
	const moveFile = files.move;
	// The real move comes first, then the rewriting starts before moveAssets can correct the
	// model's names. At that moment "../my%20colors/all%231.png" read from farm/tools means the
	// farm's texture, whose new name "green.png" must not get into this model.
	vi.spyOn(files, "move").mockImplementationOnce(async (from, to) => {
		await moveFile(from, to);
		const lock = vi.spyOn(navigator.locks, "request");
		const updating = waitForRewriting(project());
		const isWaiting = () => lock.mock.calls.some(([name]) => name.startsWith("scene folder"));
		// Goes on once the rewriting has ended or has asked for the scene folder lock. Waiting for
		// its end alone could hang if that lock is free only after this move.
		await Promise.race([updating, vi.waitUntil(isWaiting, 10_000)]);
	});
	await move(["city/cars/car.gltf", "farm/tools/car.gltf"]);
	await expectModel("farm/tools/car.gltf", car("../../city/cars/car.bin", "../../city/my%20colors/all%231.png"));
});

test("models count as users of their textures", async () => {
	expect(await findUsers(project(), [inAssets("city/my colors")])).toEqual(["assets/city/cars/car.gltf"]);
	// The model's relative names would fit the farm's files as well, but from its own folder they
	// lead to the city's.
	expect(await findUsers(project(), [inAssets("farm")])).toEqual([]);
});
