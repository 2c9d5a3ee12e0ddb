import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join, relative, resolve } from "node:path";
import type { BuildOptions, Metafile, Plugin } from "esbuild";
import { scriptIndexMark } from "korvale-editor-cli";
import enginePackages from "../engine-packages.json" with { type: "json" };
import { escapePattern } from "../escape-pattern.ts";
import { isRefused } from "../reason.ts";
import { readGameEnvironment } from "./game-environment.ts";
import { importedFiles } from "./imported-files.ts";
import { nodeBuiltins } from "./node-builtins.ts";
import { buildWithUrls } from "./own-urls.ts";
import { styleSheets } from "./style-sheets.ts";
import { tellPanel } from "./worker-console.ts";

export interface BundleRequest {
	/** Absolute paths of the sources to start from. */
	entryPoints: string[];
	/** Absolute path; ends with ".cjs", so that its format doesn't depend on the project's manifest. */
	outfile: string;
	projectFolder: string;
	/** Global name → what stands there instead. */
	define?: Record<string, string>;
	/** Each `await` goes through the `Promise` that the code sees, not the language's own. */
	ownPromise?: boolean;
	/** The code is a game with a page of its own, which shows the style sheets, and runs as it will in a browser. */
	hasPage?: boolean;
	/** To be looked through, not to be played: the decorators of every class run, and nothing of the project's packages is needed. */
	forInspector?: boolean;
	/** Gets the code if the project can only be read. */
	onRefused?: (code: string) => void;
}

/** Left out of the bundle: at run time these names lead to the objects that the editor itself runs on. */
const externalModules = [
	"sharp",
	"desktop-shell",
	"korvale-editor",
	...Object.keys(enginePackages),
	"@recast-navigation/core",
	"@recast-navigation/generators",
];

/** Projects may import single files of the engine by these names; at run time each stands for the whole package. */
const scopedNames = Object.fromEntries(Object.entries(enginePackages).map(([name, scoped]) => [scoped, name]));

/** What the editor provides. */
const provided = new RegExp(`^(${[...externalModules, ...Object.keys(scopedNames)].map(escapePattern).join("|")})(/|$)`);

const waitsForProvided = ({ inputs }: Metafile): boolean =>
	Object.values(inputs).some(({ imports }) => imports.some(({ kind, path }) => kind === "dynamic-import" && provided.test(path)));

/**
 * Games wait for `import`, and the page's own one loads what has a URL. What the editor provides has none. Being asked about each import
 * of the engine takes a quarter of the compilation, and few games need it.
 */
const waitedFor: Plugin = {
	name: "waited-for",
	setup({ onResolve, onLoad }) {
		onResolve({ filter: provided }, ({ path, kind, resolveDir }) =>
			kind === "dynamic-import" ? { path, namespace: "provided", pluginData: resolveDir } : undefined,
		);
		onLoad({ filter: /./, namespace: "provided" }, ({ path, pluginData: resolveDir }) => ({
			contents: `module.exports = require(${JSON.stringify(path)});`,
			resolveDir,
		}));
	},
};

/**
 * Scripts that open other levels import the index of all scripts, which imports them again. A game begins with the index, so that it
 * works there; the inspector begins with the script.
 */
const withoutIndex = (projectFolder: string): Plugin => ({
	name: "without-index",
	setup({ onLoad }) {
		onLoad({ filter: /[\\/]src[\\/]scripts\.ts$/ }, async ({ path }) => {
			const isIndex = path === join(projectFolder, "src/scripts.ts") && (await readFile(path, "utf8")).includes(scriptIndexMark);
			return isIndex ? { contents: 'export * from "korvale-editor-tools"; export const scriptsMap = {};' } : undefined;
		});
	},
});

/** The bundler's text, with what its reader can do. */
function explain(error: unknown): Error {
	const text = error instanceof Error ? error.message : String(error);
	return new Error(text.replace(/Could not resolve "(?![./]|[@~]\/)[^"]+"/g, "$&. Is this package installed in the project?"));
}

/** Vue wants these settings from its bundler. Some packages look for a version of Node.js, and would take the game's page for it. */
const browserValues = {
	__VUE_OPTIONS_API__: "true",
	__VUE_PROD_DEVTOOLS__: "false",
	__VUE_PROD_HYDRATION_MISMATCH_DETAILS__: "false",
	"process.versions": "{}",
};

/** A worker has its own copy of the engine. */
const forWorkers = { format: "iife", alias: {}, external: [], supported: {} } satisfies BuildOptions;

/**
 * Packs a project's scripts and all that they import into one CommonJS file for the editor's page, and each worker of a game into
 * one of its own beside it. Resolves with the absolute paths of all sources. Fails with a text that names file, line and column.
 */
export async function bundleScripts(request: BundleRequest): Promise<string[]> {
	const { forInspector = false, ownPromise = false, hasPage = false, projectFolder } = request;
	const hasAwait = !ownPromise;
	const settings = join(projectFolder, "tsconfig.json");
	/** Source → compiled file. */
	const workers = new Map<string, string>();
	const addWorker = (path: string) => {
		const name = relative(projectFolder, path).replace(/\.\.[\\/]/g, "_/");
		const compiled = join(dirname(request.outfile), "workers", `${name}.js`);
		workers.set(path, compiled);
		return compiled;
	};
	const options = {
		absWorkingDir: projectFolder,
		entryPoints: request.entryPoints,
		outfile: request.outfile,
		bundle: true,
		platform: hasPage ? "browser" : "node",
		target: "node20",
		format: "cjs",
		treeShaking: !forInspector,
		sourcemap: !forInspector,
		keepNames: true,
		loader: { ".ts": "ts", ".tsx": "tsx", ".node": "file" },
		...(existsSync(settings) ? { tsconfig: settings } : { tsconfigRaw: { compilerOptions: { experimentalDecorators: true } } }),
		alias: scopedNames,
		external: forInspector ? [...externalModules, "korvale-editor-tools"] : externalModules,
		define: {
			...(hasPage && browserValues),
			...request.define,
			"import.meta.dirname": "__dirname",
			"import.meta.env": JSON.stringify(readGameEnvironment(projectFolder)),
		},
		plugins: [
			importedFiles(addWorker),
			styleSheets(hasPage),
			...(hasPage ? [nodeBuiltins] : []),
			...(forInspector ? [withoutIndex(projectFolder)] : []),
		],
		// The editor loads modules at once, so an import that waits becomes a promise of what `require` gives.
		supported: { "dynamic-import": hasPage, "async-await": hasAwait, "async-generator": hasAwait, "for-await": hasAwait },
		// The bundler's hooks would tell each source as it is read, and take half the time of the whole compilation.
		metafile: true,
		write: false,
		logLevel: "silent",
	} satisfies BuildOptions;
	try {
		const results = [await buildWithUrls(options, hasPage)];
		if (hasPage && waitsForProvided(results[0]!.metafile)) {
			results[0] = await buildWithUrls({ ...options, plugins: [...options.plugins, waitedFor] }, true);
		}
		// A worker may start others.
		for (const [path, outfile] of forInspector ? [] : workers) {
			const banner = { js: tellPanel(request.outfile) };
			results.push(await buildWithUrls({ ...options, ...forWorkers, banner, entryPoints: [path], outfile }, true));
		}
		// Only now: after a mistake in a worker, a game that begins anew would have its former workers.
		for (const { path, contents } of results.flatMap(({ outputFiles }) => outputFiles)) {
			await mkdir(dirname(path), { recursive: true })
				.then(() => writeFile(path, contents))
				.catch((error) => {
					if (!request.onRefused || !isRefused(error)) {
						throw error;
					}
					request.onRefused(new TextDecoder().decode(contents));
				});
		}
		// Among them stand values and modules that were put in, and the files of `importedFiles`.
		const inputs = results.flatMap(({ metafile }) => Object.keys(metafile.inputs));
		const sources = inputs.filter((name) => !/^(<|builtin:|provided:)/.test(name));
		return [...new Set(sources.map((name) => resolve(projectFolder, name.replace(/^(raw|url|worker):|\?inline$/g, ""))))];
	} catch (error) {
		throw explain(error);
	}
}
