import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";
import { bundleScripts } from "../tools/workers/bundle-scripts.ts";

const assets = fileURLToPath(new URL("../../assets", import.meta.url));

test.each([
	["class-based-script.ts", /MyScriptComponent = class[\s\S]*onStart[\s\S]*onUpdate/],
	["function-based-script.ts", /onStart: \(\) => onStart,\s*onUpdate/],
])("the template %s compiles as it is", async (name, exported) => {
	const projectFolder = mkdtempSync(join(tmpdir(), "templates-"));
	const outfile = join(projectFolder, "out.cjs");
	await bundleScripts({ projectFolder, entryPoints: [join(assets, name)], outfile });
	expect(readFileSync(outfile, "utf8")).toMatch(exported);
	rmSync(projectFolder, { recursive: true });
});
