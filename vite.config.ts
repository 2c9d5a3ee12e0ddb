import { fileURLToPath } from "node:url";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

/** The start-up script of each window kind. All are built together, so that what they share exists once. */
export const startUpScripts = {
	dashboard: "src/dashboard/index.tsx",
	splash: "src/splash/index.tsx",
	editor: "src/editor/index.tsx",
	secondary: "src/editor/windows/index.tsx",
};

export default defineConfig({
	root: fileURLToPath(new URL(".", import.meta.url)),
	// Pages are addressed by their place on the disk, which differs from machine to machine.
	base: "./",
	publicDir: false,
	plugins: [react(), tailwindcss()],
	define: { "process.env.NODE_ENV": '"production"' },
	build: {
		target: "chrome130",
		manifest: "manifest.json",
		emptyOutDir: true,
		modulePreload: { polyfill: false },
		assetsInlineLimit: 0,
		sourcemap: true,
		reportCompressedSize: false,
		chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
		rolldownOptions: {
			input: startUpScripts,
			// The rigid-body library asks for it in Node only.
			external: ["node:module"],
			// Whoever starts the application for the first time on a slow machine has no use for advice on its build.
			checks: { ineffectiveDynamicImport: false, bundlerTimings: false },
			onLog: (level, log, show) => {
				// Packages speak to compilers that we don't use, as with "use no memo". In our own code it would be a mistake.
				if (log.code !== "MODULE_LEVEL_DIRECTIVE" || !log.id?.includes("node_modules")) {
					show(level, log);
				}
			},
			output: {
				// Names of classes and functions are read at run time, and by people in call stacks.
				keepNames: true,
				minify: {
					mangle: { keepNames: true },
					compress: { keepNames: { function: true, class: true } },
					codegen: true,
				},
			},
		},
	},
	worker: {
		rolldownOptions: {
			// Some libraries ask for them in Node only.
			external: ["node:module", "fs", "path", "crypto"],
		},
	},
	logLevel: "warn",
});
