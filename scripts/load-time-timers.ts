// Hands the UI libraries the timers that the page began with, in place of those that play mode puts there.
// Appended, not prepended: imports count wherever they stand, and the lines keep their numbers.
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
