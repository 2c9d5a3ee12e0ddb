import { files, paths } from "desktop-shell/page";
import { replaceFile } from "../replace-others.ts";

/** `from "./util"`, `import "./util"`, `import("./util")`, `require("./util")`. */
const relativeImport = /(\b(?:from|import|require)\s*\(?\s*)(["'])(\.{1,2}\/[^"'\n]*)\2/g;

const endings = ["", ".ts", ".tsx", ".js", ".jsx", ".vue", "/index.ts", "/index.tsx", "/index.js"];

/**
 * Lets the project's code find what was moved, and what was moved find the rest: without that, the whole game would be refused.
 * `named`: old path in the project → new path.
 */
export async function followInScripts(projectFolder: string, named: ReadonlyMap<string, string>): Promise<void> {
	const former = new Map([...named].map(([from, to]) => [to, from]));
	const sources = await files.glob("src/**/*.{ts,tsx,js,jsx,vue}", { cwd: projectFolder, nodir: true });
	await Promise.all(
		sources.map(async (source) => {
			const path = paths.join(projectFolder, source);
			const [oldFolder, newFolder] = [paths.dirname(former.get(source) ?? source), paths.dirname(source)];
			const text = await files.readText(path);
			const present = text.replace(relativeImport, (whole, start: string, quote: string, address: string) => {
				const [name, query = ""] = address.split(/(?=\?)/) as [string, string?];
				const target = paths.join(oldFolder, name);
				// A module is named without its ending, or with that of its compiled file.
				const stem = target.replace(/\.jsx?$/, "");
				const moved = [...endings.map((ending) => target + ending), `${stem}.ts`, `${stem}.tsx`].find((name) => named.has(name));
				const newPath = moved ? rename(target, moved, named.get(moved)!) : target;
				if (newPath === target && oldFolder === newFolder) {
					return whole;
				}
				const relative = paths.relative(newFolder, newPath);
				return `${start}${quote}${relative.startsWith(".") ? "" : "./"}${relative}${query}${quote}`;
			});
			if (present !== text) {
				await replaceFile(path, present);
			}
		}),
	);
}

/** The new path as code writes it: with as much of its ending as before. */
function rename(written: string, from: string, to: string): string {
	const rest = from.startsWith(written) ? from.slice(written.length) : "";
	if (to.endsWith(rest)) {
		return from.startsWith(written) ? to.slice(0, to.length - rest.length) : to.replace(/\.tsx?$/, paths.extname(written));
	}
	return to.replace(/\.\w+$/, "");
}
