// Runs TypeScript of this repository in Node, without the test runner: for benchmarks and scripts that create fixtures.
import { mkdirSync, rmSync } from "node:fs";
import { join, relative } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { build } from "esbuild";

const top = join(fileURLToPath(import.meta.url), "../..");
const standIns = {
	"desktop-shell/page": join(top, "tests/support/file-shell.ts"),
	"src/project/progress.tsx": join(top, "tests/support/progress.ts"),
};

/** Imports a module by its path in the repository. File access and progress dialogs are those of the tests. */
export async function importTypescript(path) {
	const folder = join(top, "build/typescript");
	const outfile = join(folder, `${path.replaceAll("/", "-")}-${process.pid}.mjs`);
	mkdirSync(folder, { recursive: true });
	await build({
		absWorkingDir: top,
		entryPoints: [path],
		bundle: true,
		platform: "node",
		format: "esm",
		target: "node20",
		outfile,
		external: ["three", "three/*", "sharp", "node-pty"],
		banner: { js: 'import { createRequire as korvaleRequire } from "node:module"; const require = korvaleRequire(import.meta.url);' },
		logLevel: "error",
		plugins: [
			{
				name: "stand-ins",
				setup(builder) {
					const find = ({ path, resolveDir }) => standIns[path.startsWith(".") ? relative(top, join(resolveDir, path)) : path];
					builder.onResolve({ filter: /page$|progress\.tsx$/ }, (request) => (find(request) ? { path: find(request) } : undefined));
				},
			},
		],
	});
	try {
		return await import(pathToFileURL(outfile).href);
	} finally {
		rmSync(outfile, { force: true });
	}
}
