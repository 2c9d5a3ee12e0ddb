/*
 * Bundles the start file of a page in memory and looks at which source files went into it, so that
 * an import which pulls in the engine makes the test fail.
 */
import { build } from "esbuild";
import { expect, test } from "vitest";

test.each(["src/dashboard/index.tsx", "src/splash/index.tsx"])("%s never loads the engine", async (start) => {
	const { metafile } = await build({
		entryPoints: [start],
		bundle: true,
		splitting: true,
		format: "esm",
		outdir: "unused",
		write: false,
		metafile: true,
		jsx: "automatic",
		external: ["*.css"],
		loader: { ".svg": "file", ".png": "file" },
		logLevel: "silent",
	});
	// Dynamic imports are bundled too, so loading an engine file lazily doesn't hide it from this
	// list.
	const files = Object.keys(metafile.inputs);
	expect(files).toContain(start);
	expect(files.filter((file) => file.startsWith("packages/korvale"))).toEqual(
		start.includes("dashboard") ? ["isClick", "observable"].map((name) => `packages/korvale/src/misc/${name}.ts`) : [], // which need nothing else
	);
});
