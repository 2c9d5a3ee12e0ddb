import { readFile } from "node:fs/promises";
import type { Plugin } from "esbuild";
import { toUrl } from "./own-urls.ts";

/** Few imports end like this, and each that the bundler asks about costs time. */
const importedFile =
	/\?(raw|url|worker)$|\.(a?png|jpe?g|jfif|pjpeg|pjp|webp|avif|jxl|gif|svg|bmp|ico|cur|mp3|wav|ogg|opus|flac|aac|m4a|mp4|mov|webm|vtt|woff2?|[ot]tf|eot|webmanifest|pdf|txt)([?#].*)?$/i;

/**
 * Games import files as the bundlers of their pages let them: "./sky.glsl?raw" is the file's text, "./wood.png" and "./hero.glb?url"
 * are URLs, "./path.ts?worker" is a worker. In the editor's page an absolute path is a URL.
 */
export const importedFiles = (addWorker: (path: string) => string): Plugin => ({
	name: "imported-files",
	setup({ onResolve, onLoad, resolve: find }) {
		const isAsked = Symbol("the bundler's own answer is wanted");
		onResolve({ filter: importedFile }, async ({ path, kind, importer, resolveDir, pluginData }) => {
			if (pluginData === isAsked || !["import-statement", "require-call", "dynamic-import"].includes(kind)) {
				return undefined;
			}
			const [name, query = ""] = path.split("?") as [string, string?];
			const found = await find(name, { kind, importer, resolveDir, namespace: "file", pluginData: isAsked });
			// The bundler itself says best what is missing.
			return found.errors.length > 0 ? undefined : { path: found.path, namespace: /^(raw|worker)$/.exec(query)?.[0] ?? "url" };
		});
		onLoad({ filter: /./, namespace: "raw" }, async ({ path }) => ({ contents: await readFile(path), loader: "text" }));
		onLoad({ filter: /./, namespace: "url" }, ({ path }) => ({ contents: path.replaceAll("\\", "/"), loader: "text" }));
		onLoad({ filter: /./, namespace: "worker" }, ({ path }) => {
			const url = JSON.stringify(toUrl(addWorker(path)));
			return { contents: `export const url = ${url}; export default function (options) { return new Worker(url, options); }` };
		});
	},
});
