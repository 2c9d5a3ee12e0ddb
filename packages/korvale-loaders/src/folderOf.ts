import { GetUrlPath } from "korvale";

/** Where the neighbours of a model lie: files name them relative to themselves, wherever the caller's root is. */
export function folderOf(rootUrl: string, fileName: string): string {
	const path = /^(data|blob):/.test(fileName) ? "" : GetUrlPath(fileName);
	return (/^([a-z][a-z0-9+.-]*:|\/)/i.test(path) ? path : rootUrl + path).replace(/[^/]*$/, "");
}
