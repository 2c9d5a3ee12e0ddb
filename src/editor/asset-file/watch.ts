import { paths, watchers } from "desktop-shell/page";

/** Programs write in several steps, and when a file is moved, it disappears before the message about that arrives. */
const settleTime = 300;

/** Reports, after a short delay, possible changes to an asset by others, including those since it was read. Returns a function to stop. */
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
