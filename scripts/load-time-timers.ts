// Gives UI libraries the page's original timers, instead of those that play mode installs. Appended to their code rather than
// prepended, because imports work anywhere and the line numbers stay the same.
import { fileURLToPath } from "node:url";
import type { Plugin } from "vite";

const timers = fileURLToPath(new URL("../src/tools/load-time-timers.ts", import.meta.url));
const libraries = /\/node_modules\/(@radix-ui|@floating-ui|@tanstack|sonner|react-resizable-panels|flexlayout-react)\//;
const names =
	/(?<![.\w$])(?:(?:window|globalThis)\.)?(setTimeout|clearTimeout|setInterval|clearInterval|requestAnimationFrame|cancelAnimationFrame)\b(?=\s*[(,)])/g;

export const loadTimeTimers = (): Plugin => ({
	name: "load-time-timers",
	transform: {
		filter: { id: libraries },
		handler(source) {
			const used = new Set<string>();
			const code = source.replace(names, (_, name: string) => {
				used.add(name);
				return name;
			});
			return used.size === 0 ? null : { code: `${code}\nimport { ${[...used].join(", ")} } from ${JSON.stringify(timers)};\n`, map: null };
		},
	},
});
