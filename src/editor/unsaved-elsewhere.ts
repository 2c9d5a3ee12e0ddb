import { paths } from "desktop-shell/page";
import { projectConfiguration } from "../tools/project-configuration.ts";

// The windows of a project tell each other what is unsaved in them by the names of Web Locks: the browser ends those of a window that
// closes or crashes.

const getStart = () => `Unsaved in ${paths.dirname(projectConfiguration.path ?? "")}: `;

let own: string | undefined;

/** Returns a function to end that. */
export function tellUnsaved(title: string): () => void {
	own = getStart() + title;
	let end = () => {};
	const ended = new Promise<void>((resolve) => {
		end = resolve;
	});
	void navigator.locks.request(own, { mode: "shared" }, () => ended);
	return end;
}

/** The titles of the project's other windows with unsaved changes. */
export async function listUnsavedElsewhere(): Promise<string[]> {
	const start = getStart();
	const { held = [] } = await navigator.locks.query();
	return held.flatMap(({ name }) => (name?.startsWith(start) && name !== own ? [name.slice(start.length)] : []));
}
