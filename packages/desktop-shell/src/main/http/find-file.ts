import { promises as fs, type Stats } from "node:fs";

/** Like `decodeURIComponent`, but keeps a "%" that begins no escape sequence. */
function decodeLoosely(text: string): string {
	return text.replace(/(?:%[0-9a-f]{2})+/gi, (escapes) => {
		try {
			return decodeURIComponent(escapes);
		} catch {
			return escapes;
		}
	});
}

/**
 * The files that a URL may refer to, the most literal first. Pages use raw paths, whose names may contain "#", "%" and "?", but
 * also paths with a query, a fragment or escape sequences.
 */
export function* candidatePaths(target: string): Generator<string> {
	const text = decodeLoosely(target);
	const seen = new Set<string>();
	const cuts = [text];
	for (let cut = text; /[?#]/.test(cut); ) {
		cut = cut.replace(/[?#][^?#]*$/, "");
		cuts.push(cut);
	}
	for (const candidate of [...cuts, ...cuts.map(decodeLoosely)]) {
		// Windows paths appear as "/C:/..." in URLs.
		const path = process.platform === "win32" ? candidate.replace(/^\/(?=[a-z]:)/i, "") : candidate;
		if (!seen.has(path) && !path.includes("\0")) {
			seen.add(path);
			yield path;
		}
	}
}

/** Returns the first of these URLs that leads to a file. */
export async function findFile(...targets: string[]): Promise<{ path: string; stats: Stats } | undefined> {
	for (const path of targets.flatMap((target) => [...candidatePaths(target)])) {
		const stats = await fs.stat(path).catch(() => undefined);
		if (stats?.isFile()) {
			return { path, stats };
		}
	}
	return undefined;
}
