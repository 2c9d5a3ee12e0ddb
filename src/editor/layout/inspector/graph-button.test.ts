import { copyFileSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { findMaterialFile } from "../../../project/material-files.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { findFile } from "./graph-button.tsx";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("the graph of a material is edited in its own file, and not in a copy whose name comes first", async () => {
	const folder = mkdtempSync(join(tmpdir(), "graphs-"));
	mkdirSync(join(folder, "assets"));
	projectConfiguration.path = join(folder, "project.kvleditor");
	const original = join(folder, "assets/lava.material");
	const customType = "KORVALE.NodeMaterial";
	writeFileSync(original, JSON.stringify({ customType, uniqueId: 4711 }));
	await findMaterialFile(folder, 4711);
	copyFileSync(original, join(folder, "assets/lava copy.material"));
	const isOf = ({ uniqueId }: Record<string, unknown>) => uniqueId === 4711;
	const findOriginal = (projectFolder: string) => findMaterialFile(projectFolder, 4711);
	expect(await findFile({ kind: "material", window: "nodeMaterial", customType, isOf, findOriginal })).toBe(original);
	projectConfiguration.path = null;
});
