import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { project, startWithOpenProject, trouble } from "../../../tests/support/scene-folder.ts";
import { listNamedFiles } from "../../loader/named-files.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { findReferencingAssets } from "../asset-references.ts";
import { moveAssets } from "./move-assets.ts";
import { waitForRewriting } from "./rewrite-references.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

const inAssets = (path: string) => join(project(), "assets", path);

function write(path: string, content: string) {
	mkdirSync(dirname(inAssets(path)), { recursive: true });
	writeFileSync(inAssets(path), content);
}

const car = (buffer: string, image: string) => `{
    "asset" : { "version" : "2.0" },
    "buffers" : [{ "byteLength" : 1, "uri" : "${buffer}" }],
    "images" : [{ "uri" : "${image}" }, { "uri" : "data:image/png;base64,AA==" }, { "uri" : "https://example.org/car.bin" }]
}
`;

startWithOpenProject();
beforeEach(() => {
	write("city/cars/car.gltf", car("car.bin", "../my%20colors/all%231.png"));
	write("city/cars/car.bin", "the car's");
	write("city/my colors/all#1.png", "the city's");
	// Another kit has files of the same names.
	write("farm/tools/car.bin", "the farm's");
	write("farm/my colors/all#1.png", "the farm's");
});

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

test.each(cases)("a model finds its files when %s", async (_, pairs, model, text) => {
	const { editor, lines } = createSceneEditor({ projectPath: projectConfiguration.path });
	const moves = pairs.map(([from, to]) => ({ from: inAssets(from), to: inAssets(to) }));
	expect(await moveAssets(editor, moves)).toEqual([]);
	await waitForRewriting(project());
	expect(readFileSync(inAssets(model), "utf8")).toBe(text);
	const found = [...(await listNamedFiles(inAssets(model))).values()].map((path) => path && readFileSync(path, "utf8"));
	expect(found).toEqual(["the car's", "the city's"]);
	expect(trouble(lines)).toEqual([]);
});

test("models count as users of their textures", async () => {
	expect(await findReferencingAssets(project(), [inAssets("city/my colors")])).toEqual(["assets/city/cars/car.gltf"]);
	expect(await findReferencingAssets(project(), [inAssets("farm")])).toEqual([]);
});
