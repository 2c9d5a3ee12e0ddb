// Compiling a project of 200 scripts as play mode does it, against the bundler alone on the same files.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { build } from "esbuild";
import { median } from "./median.mjs";

const count = 200;

/** Each imports the engine, a package and the script before it. */
function writeProject(folder) {
	mkdirSync(join(folder, "src"), { recursive: true });
	mkdirSync(join(folder, "node_modules/steering"), { recursive: true });
	// A package in CommonJS form, found through node_modules as an installed one would be, so both
	// sides have to resolve and wrap it.
	writeFileSync(join(folder, "node_modules/steering/index.js"), "exports.steer = (x) => x;");
	// The scripts use a decorator that takes a target and a key, which is the older form; this
	// option makes the bundler treat it so.
	writeFileSync(join(folder, "tsconfig.json"), '{ "compilerOptions": { "experimentalDecorators": true } }');
	for (let index = 0; index < count; index++) {
		const methods = Array.from(
			{ length: 20 },
			(_, method) => `	move${method}(by: number): Vector3 { return this.speed.scale(steer(by) * ${method}); }`,
		);
		// Script 5 imports script 4 and extends its class, down to script 0, which imports and
		// extends no other script. The chain ties all files together.
		writeFileSync(
			join(folder, `src/script${index}.ts`),
			`import { Vector3 } from "@korvale/core/Maths/math.vector";
import { steer } from "steering";
${index > 0 ? `import Before from "./script${index - 1}";` : ""}
const visible = (_: object, _key: string) => {};
export default class Script${index} ${index > 0 ? "extends Before " : ""}{
	@visible speed = new Vector3(1, 2, 3);
${methods.join("\n")}
}
`,
		);
	}
}

async function startCompiler(folder) {
	// A worker thread needs JavaScript, so the TypeScript source is bundled first. The bundler
	// stays an import and is looked up from the folder of this file.
	const file = join(folder, "compile.mjs");
	await build({
		entryPoints: ["src/tools/scripts/compile.thread.ts"],
		outfile: file,
		bundle: true,
		platform: "node",
		format: "esm",
		external: ["esbuild"],
	});
	return new Worker(file);
}

export default async function benchScripts(report) {
	// Inside the repository, so that the worker finds the bundler.
	mkdirSync("node_modules/.cache", { recursive: true });
	const folder = mkdtempSync(join(tmpdir(), "korvale-scripts-"));
	const workerFolder = mkdtempSync(join(process.cwd(), "node_modules/.cache/scripts-"));
	const worker = await startCompiler(workerFolder);
	try {
		writeProject(folder);
		// The last script is enough as entry: through the chain of imports, script199 brings in
		// the 199 before it.
		const entryPoints = [join(folder, `src/script${count - 1}.ts`)];
		const compileOurs = () =>
			new Promise((resolve, reject) => {
				// Takes the next message as the answer without looking at its id, so only one
				// compilation may be under way. The listener is set before the job is sent.
				worker.once("message", ({ error }) => (error ? reject(new Error(error)) : resolve()));
				const outfile = join(folder, "ours.cjs");
				worker.postMessage({ id: 1, entryPoints, outfile, projectFolder: folder, hasPage: true, ownPromise: true });
			});
		const compileAlone = () =>
			build({
				entryPoints,
				outfile: join(folder, "alone.cjs"),
				bundle: true,
				platform: "node",
				format: "cjs",
				sourcemap: true,
				keepNames: true,
				external: ["@korvale/*"],
				logLevel: "error",
			});
		const times = { ours: [], alone: [] };
		// Rounds -3 to -1 run both compilers without counting them, so that start-up work stays
		// out; the 15 rounds from 0 on count.
		for (let round = -3; round < 15; round++) {
			for (const [name, compile] of [
				["ours", compileOurs],
				["alone", compileAlone],
			]) {
				const start = performance.now();
				await compile();
				if (round >= 0) {
					times[name].push(performance.now() - start);
				}
			}
		}
		report(`compile ${count} scripts`, median(times.ours) / median(times.alone), 1.3);
	} finally {
		// The worker is stopped before the folders it reads from and writes to are removed.
		await worker.terminate();
		rmSync(folder, { recursive: true, force: true });
		rmSync(workerFolder, { recursive: true, force: true });
	}
}
