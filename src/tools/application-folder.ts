import { paths } from "desktop-shell/page";

/** What is built beside the pages of the application: archives that projects are made of. */
export function getApplicationFolder(name: "korvale-packages" | "templates"): string {
	const page = decodeURIComponent(location.pathname).replace(/^\/(?=[a-z]:)/i, "");
	return paths.join(paths.dirname(page), "..", name);
}
