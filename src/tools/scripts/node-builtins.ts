import { builtinModules } from "node:module";
import type { Plugin } from "esbuild";

/**
 * Node's own modules in a game. As in a browser, a package that is installed under such a name comes first, and what isn't there is an
 * empty module. The editor's page offers some more than browsers do.
 */
export const nodeBuiltins: Plugin = {
	name: "node-builtins",
	setup({ onResolve, onLoad, resolve }) {
		const isAsked = Symbol("the bundler's own answer is wanted");
		onResolve({ filter: new RegExp(`^(node:.+|${builtinModules.join("|")})$`) }, async ({ path, pluginData, ...request }) => {
			if (request.namespace === "builtin") {
				return { path, external: true };
			}
			if (pluginData === isAsked) {
				return undefined;
			}
			const { errors } = await resolve(path, { ...request, pluginData: isAsked });
			return errors.length > 0 ? { path, namespace: "builtin" } : undefined;
		});
		onLoad({ filter: /./, namespace: "builtin" }, ({ path }) => ({
			contents: `try { module.exports = require(${JSON.stringify(path)}); } catch {}`,
		}));
	},
};
