/*
 * Checks which files an asset slot refuses, with the exact message, and how a chosen file ends up
 * among the assets of a project. Both work on real files in a temporary folder, because the
 * contents of JSON and material files decide the outcome.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { readElementText } from "../../ui/element-text.ts";
import { findRefusal } from "./asset.tsx";
import { keepAmongAssets } from "./choose-file.tsx";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

const folder = mkdtempSync(join(tmpdir(), "assets-"));
const write = (name: string, text: string) => {
	writeFileSync(join(folder, name), text);
	return join(folder, name);
};
const text = write("notes.txt", '{ "a": 1 }');
const broken = write("broken.json", "{");
const pbr = write("wood.material", '{ "customType": "KORVALE.PBRMaterial" }');
/**
 * Without a customType the file counts as a KORVALE.StandardMaterial, so a slot for PBRMaterial
 * refuses it.
 */
const plain = write("paint.material", "{}");

// Paths below /p don't exist: for those rows the extension alone has to decide, in capitals, too.
// A material slot open to any class must not read the file either.
test.each([
	["json", undefined, text, broken, "Only parsable JSON files are supported."],
	["gui", undefined, "/p/menu.GUI", text, "Only GUI files (.gui) are supported."],
	["nodeParticleSystemSet", undefined, "/p/fire.npss", text, "Only Node Particle System Set files (.npss) are supported."],
	["scene", undefined, "/p/a.scene", text, "Only Scene files (.scene) are supported."],
	["cinematic", undefined, "/p/a.cinematic", text, "Only Cinematic files (.cinematic) are supported."],
	["navmesh", undefined, "/p/a.navmesh", text, "Only NavMesh files (.navmesh) are supported."],
	["ragdoll", undefined, "/p/a.ragdoll", text, "Only Ragdoll configuration files (.ragdoll) are supported."],
	["material", "AnyMaterial", "/p/not-read.material", text, "Only Material files (.material) are supported."],
	[
		"material",
		"PBRMaterial",
		pbr,
		plain,
		"Only KORVALE.PBRMaterial materials are supported. You tried to drag'n'drop a KORVALE.StandardMaterial material.",
	],
])("a slot for %s (%s) takes the right file and says why it refuses another", async (type, restriction, right, wrong, message) => {
	expect(await findRefusal(right, type, restriction)).toBeNull();
	// A refusal is either a string or an element with bold parts, so its plain text is compared.
	expect(readElementText(await findRefusal(wrong, type, restriction))).toBe(message);
});

test("a file from outside of the assets is copied there, and replaces none", async () => {
	const project = join(folder, "project");
	mkdirSync(join(project, "assets/signs"), { recursive: true });
	projectConfiguration.path = join(project, "project.kvleditor");
	const [outside, taken, inside] = [join(folder, "sign.png"), join(project, "assets/sign.png"), join(project, "assets/signs/sign.png")];
	// Each file contains its own path, so the contents tell afterwards which one was copied and
	// that the taken one is intact.
	for (const path of [outside, taken, inside]) {
		writeFileSync(path, path);
	}
	expect(await keepAmongAssets(inside)).toBe(inside);
	const copy = await keepAmongAssets(outside);
	expect([copy, readFileSync(copy, "utf8"), readFileSync(taken, "utf8")]).toEqual([join(project, "assets/sign 1.png"), outside, taken]);
	// The configuration is shared by the whole module, so the project must not stay open for later
	// tests.
	projectConfiguration.path = null;
});
