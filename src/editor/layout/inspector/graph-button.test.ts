/*
 * Checks that `findFile` finds a graph by the number stored in its file, and that it keeps to the
 * original once a copy with the same contents exists. Each case works on real files in a new
 * temporary folder.
 */
import { copyFileSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { findFile } from "./graph-button.tsx";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test.each([
	["material", "nodeMaterial", "lava.material", { uniqueId: 4711 }],
	["nodeParticleSystemSet", "nodeParticleSystemSet", "lava.npss", { id: "4711" }],
] as const)(
	"the graph of a %s is edited in its own file, and not in a copy whose name comes first",
	async (kind, window, name, numbers) => {
		const folder = mkdtempSync(join(tmpdir(), "graphs-"));
		mkdirSync(join(folder, "assets"));
		// Shared module state from which the assets folder is found, so it is reset after each
		// case.
		projectConfiguration.path = join(folder, "project.kvleditor");
		onTestFinished(() => {
			projectConfiguration.path = null;
		});
		const original = join(folder, "assets", name);
		const customType = "KORVALE.Graph";
		// Each row has a single entry, and its type is kept: 4711 for the material, "4711" for the
		// particle set.
		const [number] = Object.values(numbers);
		const find = () => findFile({ kind, window, customType, number });
		writeFileSync(original, JSON.stringify({ customType, ...numbers }));
		expect(await find()).toBe(original);
		copyFileSync(original, join(folder, `assets/a copy of ${name}`));
		expect(await find()).toBe(original);
	},
);
