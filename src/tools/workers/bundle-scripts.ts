import { existsSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";
import enginePackages from "../engine-packages.json" with { type: "json" };

export interface BundleRequest {
	/** Absolute paths of the sources to start from. */
	entryPoints: string[];
	/** Absolute path; ends with ".cjs", so that its format doesn't depend on the project's manifest. */
	outfile: string;
	projectFolder: string;
	/** To be looked through, not to be played: the decorators of every class run, and nothing of the project's packages is needed. */
	forInspector?: boolean;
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

/**
 * Packs a project's scripts and all that they import into one CommonJS file for the editor's page. Resolves with the
 * absolute paths of all sources. Fails with a text that names file, line and column.
 */
export async function bundleScripts(request: BundleRequest): Promise<string[]> {
	const { forInspector = false } = request;
	const settings = join(request.projectFolder, "tsconfig.json");
	const { metafile } = await build({
		absWorkingDir: request.projectFolder,
		entryPoints: request.entryPoints,
		outfile: request.outfile,
		bundle: true,
		platform: "node",
		target: "node20",
		format: "cjs",
		treeShaking: !forInspector,
		sourcemap: !forInspector,
		keepNames: true,
		loader: { ".ts": "ts", ".tsx": "tsx", ".node": "file" },
		...(existsSync(settings) ? { tsconfig: settings } : { tsconfigRaw: { compilerOptions: { experimentalDecorators: true } } }),
		alias: scopedNames,
		external: forInspector ? [...externalModules, "korvale-editor-tools"] : externalModules,
		define: { "import.meta.dirname": "__dirname" },
		// The page loads modules at once, so an import that waits becomes a promise of what `require` gives.
		supported: { "dynamic-import": false },
		// The bundler's hooks would tell each source as it is read, and take half the time of the whole compilation.
		metafile: true,
		logLevel: "silent",
	});
	return Object.keys(metafile.inputs).map((path) => join(request.projectFolder, path));
}
