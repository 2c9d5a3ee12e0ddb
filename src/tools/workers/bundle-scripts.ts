import { existsSync } from "node:fs";
import { join } from "node:path";
import { build, type Plugin } from "esbuild";

export interface BundleRequest {
	/** Absolute paths of the sources to start from. */
	entryPoints: string[];
	/** Absolute path; ends with ".cjs", so that its format doesn't depend on the project's manifest. */
	outfile: string;
	projectFolder: string;
}

/** Left out of the bundle: at run time these names lead to the objects that the editor itself runs on. */
const externalModules = [
	"sharp",
	"desktop-shell",
	"korvale-editor",
	"korvale",
	"korvale-gui",
	"korvale-loaders",
	"korvale-materials",
	"korvale-post-process",
	"korvale-procedural-textures",
	"korvale-addons",
	"@recast-navigation/core",
	"@recast-navigation/generators",
];

/** Projects may import single files of the engine; each stands for the whole package. */
const scopedNames: [begins: string, name: string][] = [
	["@korvale/core", "korvale"],
	["@korvale/gui", "korvale-gui"],
	["@korvale/loaders", "korvale-loaders"],
	["@korvale/materials", "korvale-materials"],
	["@korvale/post-processes", "korvale-post-process"],
	["@korvale/procedural-textures", "korvale-procedural-textures"],
	["@korvale/addons", "korvale-addons"],
];

const scopedImports: Plugin = {
	name: "scoped engine imports",
	setup({ onResolve }) {
		onResolve({ filter: /^@korvale\// }, ({ path }) => {
			const found = scopedNames.find(([begins]) => path.startsWith(begins));
			return found && { path: found[1], external: true };
		});
	},
};

const tellSources = (onSource: (path: string) => void): Plugin => ({
	name: "tell sources",
	setup({ onLoad }) {
		// Answers nothing: the bundler reads the files itself.
		onLoad({ filter: /.*/ }, ({ path }) => void onSource(path));
	},
});

/**
 * Packs a project's scripts and all that they import into one CommonJS file for the editor's page.
 * Fails with a text that names file, line and column.
 */
export async function bundleScripts(request: BundleRequest, onSource?: (path: string) => void): Promise<void> {
	const settings = join(request.projectFolder, "tsconfig.json");
	await build({
		absWorkingDir: request.projectFolder,
		entryPoints: request.entryPoints,
		outfile: request.outfile,
		bundle: true,
		platform: "node",
		target: "node20",
		format: "cjs",
		treeShaking: true,
		sourcemap: true,
		keepNames: true,
		loader: { ".ts": "ts", ".tsx": "tsx", ".node": "file" },
		...(existsSync(settings) ? { tsconfig: settings } : { tsconfigRaw: { compilerOptions: { experimentalDecorators: true } } }),
		external: externalModules,
		define: { "import.meta.dirname": "__dirname" },
		// The page loads modules at once, so an import that waits becomes a promise of what `require` gives.
		supported: { "dynamic-import": false },
		plugins: [scopedImports, ...(onSource ? [tellSources(onSource)] : [])],
		logLevel: "silent",
	});
}
