import { paths, watchers } from "desktop-shell/page";
import { clearTimeout, setTimeout } from "../../tools/load-time-timers.ts";

/** Programs write in several steps, and a file that is moved is gone before the news of it comes. */
const settleTime = 300;

/** Tells, a moment later, that somebody may have done something to an asset, at first since it was read. Returns a function to stop. */
export function watchAsset(path: string, isFolder: boolean | undefined, onChange: () => void): () => void {
	let timer: ReturnType<typeof setTimeout> | undefined;
	const tell = () => {
		clearTimeout(timer);
		timer = setTimeout(onChange, settleTime);
	};
	const watches = [
		watchers.watch(paths.dirname(path), { entriesOnly: true }, ({ path: changed }) => changed === path && tell()),
		...(isFolder ? [watchers.watch(path, { entriesOnly: true }, tell)] : []),
	];
	let isOver = false;
	void Promise.all(watches.map(({ ready }) => ready)).then(() => isOver || tell());
	return () => {
		isOver = true;
		clearTimeout(timer);
		for (const watch of watches) {
			watch.close();
		}
	};
}
