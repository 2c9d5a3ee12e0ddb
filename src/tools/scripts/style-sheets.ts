import { dirname } from "node:path";
import { build, type Plugin } from "esbuild";
import { toUrl } from "./own-urls.ts";

/** Leads to the files that lie beside the style sheet or in a package. All others are left to the game's server, which has a public folder. */
const foundFiles: Plugin = {
	name: "found-files",
	setup({ onResolve, resolve }) {
		const isAsked = Symbol("the bundler's own answer is wanted");
		onResolve({ filter: /./ }, async ({ path, kind, importer, resolveDir, pluginData }) => {
			if (pluginData === isAsked || !["url-token", "import-rule"].includes(kind)) {
				return undefined;
			}
			const [, name, suffix] = /^([^?#]*)(.*)$/s.exec(path)!; // matches any text
			const found = /^([a-z]+:|\/|$)/i.test(name!)
				? undefined
				: await resolve(kind === "url-token" ? `./${name}` : name!, { kind, importer, resolveDir, pluginData: isAsked });
			if (!found || found.errors.length > 0) {
				return { path, external: true };
			}
			return kind === "import-rule" ? undefined : { path: toUrl(found.path) + suffix, external: true };
		});
	},
};

/**
 * `import "./hud.css"` puts the style sheet into the page, unless that is the editor's; a module also gives the names of its classes.
 * "./hud.css?inline" only gives its text.
 */
export const styleSheets = (isPageOfGame: boolean): Plugin => ({
	name: "style-sheets",
	setup({ onLoad }) {
		onLoad({ filter: /\.css$/ }, async ({ path, suffix }) => {
			const name = JSON.stringify(path);
			const { outputFiles } = await build({
				stdin: { contents: `export * from ${name}; import * as all from ${name}; export default all.default;`, resolveDir: dirname(path) },
				bundle: true,
				format: "esm",
				write: false,
				outdir: "/",
				plugins: [foundFiles],
				logLevel: "silent",
			});
			const [names, style] = [".js", ".css"].map((extension) => outputFiles.find((file) => file.path.endsWith(extension))?.text ?? "");
			if (suffix === "?inline") {
				return { contents: style, loader: "text" };
			}
			const show = `document.head.append(Object.assign(document.createElement("style"), { textContent: ${JSON.stringify(style)} }));`;
			return { contents: isPageOfGame ? names + show : names!, loader: "js" };
		});
	},
});
