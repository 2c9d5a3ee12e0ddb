import { fileUrl } from "../urls.ts";
import { installFileUrls } from "./file-urls.ts";
import { installKeys } from "./keys.ts";
import type { PageWindow } from "./listen-in.ts";
import { keepPage } from "./window-life.ts";

/**
 * Gives the page of a frame what the application's own pages have: paths as URLs, the menu's keys, and links that open elsewhere. Its
 * relative URLs count from `folder`; `find` may lead others to their files.
 */
export function adoptFrame(page: PageWindow, folder: string, find?: (url: string) => string): void {
	page.history.replaceState(null, "", `${fileUrl(folder)}/`);
	installFileUrls(page, find);
	installKeys(page);
	keepPage(page);
}
