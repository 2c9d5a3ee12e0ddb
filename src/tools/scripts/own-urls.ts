import { readFile } from "node:fs/promises";
import { resolve, sep } from "node:path";
import { fileUrl } from "desktop-shell/urls";
import { type BuildOptions, type BuildResult, build, type Plugin } from "esbuild";
import { escapePattern } from "../escape-pattern.ts";

/** Under which the editor's page gets a file. */
export const toUrl = (path: string) => fileUrl(path.replaceAll(sep, "/"));

/** `new Worker(new URL("./path.ts", import.meta.url))`: without its file, and with all that comes before. */
const workerFile = /(\bnew\s+(?:Shared)?Worker\s*\(\s*new\s+URL\s*\(\s*)(["'`])(?!\/|\w+:)([^"'`$]+)\2(?=\s*,\s*import\.meta\.url\b)/g;

const callWorker = (_: string, before: string, __: string, file: string) =>
	`${before}require("${file.replace(/^(?!\.)/, "./")}?worker").url`;

/** Absolute paths. To look for them takes as long as to compile all sources, so those of earlier compilations are remembered. */
const askingForUrl = new Set<string>();

/** As long as what it stands for, and declared at the end: errors in the source keep their location. */
const ownUrl = "__urlOfModule()";

/** Answers to `import.meta.url`, which is lost in one file for all. */
const ownUrls = (runsWorkers: boolean): Plugin => ({
	name: "own-urls",
	setup({ onLoad }) {
		onLoad({ filter: new RegExp(`^(${[...askingForUrl].map(escapePattern).join("|")})$`), namespace: "file" }, async ({ path }) => {
			const source = await readFile(path, "utf8");
			const text = runsWorkers ? source.replace(workerFile, callWorker) : source;
			const url = `(globalThis.location?.origin ?? "file://") + ${JSON.stringify(toUrl(path))}`;
			return { contents: `${text.replace(/\bimport\.meta\.url\b/g, ownUrl)}\nfunction ${ownUrl} { return ${url}; }`, loader: "default" };
		});
	},
});

type Options = BuildOptions & { metafile: true; write: false; absWorkingDir: string };

/** Runs the bundler, and once more if there are modules that ask for their URL and did not get it. */
export async function buildWithUrls(options: Options, runsWorkers: boolean): Promise<BuildResult<Options>> {
	// Another compilation may add some meanwhile.
	const known = new Set(askingForUrl);
	const result = await build({
		...options,
		plugins: [ownUrls(runsWorkers), ...(options.plugins ?? [])],
		// Otherwise it says nothing of packages, and of code within `try`.
		logOverride: { "empty-import-meta": "warning" },
	});
	const asking = result.warnings
		.filter(({ id, location }) => id === "empty-import-meta" && location)
		.map(({ location }) => resolve(options.absWorkingDir, location!.file))
		.filter((path) => !known.has(path));
	for (const path of asking) {
		askingForUrl.add(path);
	}
	return asking.length > 0 ? buildWithUrls(options, runsWorkers) : result;
}
