// Paths as pages use them: absolute, with "/" on every system. "C:/" is a root.

const rootOf = (path: string) => /^(?:[a-z]:[\\/]|\/)/i.exec(path)?.[0] ?? "";

export const isAbsolute = (path: string) => rootOf(path) !== "";

/** Backslashes are only separators in Windows paths: on other systems, a name may contain one. */
export function normalize(path: string): string {
	const text = /^[a-z]:/i.test(path) ? path.replaceAll("\\", "/") : path;
	const root = rootOf(text);
	const parts: string[] = [];
	for (const part of text.slice(root.length).split("/")) {
		if (part === "..") {
			if (parts.length > 0 && parts.at(-1) !== "..") {
				parts.pop();
			} else if (!root) {
				parts.push("..");
			}
		} else if (part && part !== ".") {
			parts.push(part);
		}
	}
	return root + parts.join("/") || ".";
}

export const join = (...parts: string[]) => normalize(parts.filter(Boolean).join("/"));

export function dirname(path: string): string {
	const root = rootOf(path);
	const rest = path.slice(root.length).replace(/\/+$/, "");
	const end = rest.lastIndexOf("/");
	return end < 0 ? root || "." : root + rest.slice(0, end);
}

export function basename(path: string, extension = ""): string {
	const name = path.slice(rootOf(path).length).replace(/\/+$/, "").replace(/^.*\//, "");
	return extension && name !== extension && name.endsWith(extension) ? name.slice(0, -extension.length) : name;
}

/** Including the dot. A name that begins with its only dot has no extension. */
export const extname = (path: string) => /[^/](\.[^./]*)$/.exec(basename(path))?.[1] ?? "";

export function relative(from: string, to: string): string {
	const start = normalize(from).split("/").filter(Boolean);
	const end = normalize(to).split("/").filter(Boolean);
	let shared = 0;
	while (shared < start.length && shared < end.length && start[shared] === end[shared]) {
		shared++;
	}
	return [...start.slice(shared).map(() => ".."), ...end.slice(shared)].join("/");
}

/** Whether the path is below the root, but not the root itself. Only compares strings: use `files.realPath` first where links matter. */
export function isInside(root: string, path: string): boolean {
	const inside = relative(root, path);
	return inside !== "" && inside !== ".." && !inside.startsWith("../");
}
