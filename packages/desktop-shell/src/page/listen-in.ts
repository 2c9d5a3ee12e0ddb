/** The window of one of the application's pages, or of a frame in it. */
export type PageWindow = Window & typeof globalThis;

const known = new WeakMap<PageWindow, (() => void)[]>();

/** Listens for an event of a page. `document.write` removes all listeners of its page; those that are added here come back. */
export function listenIn<K extends keyof WindowEventMap>(
	page: PageWindow,
	type: K,
	listener: (event: WindowEventMap[K]) => void,
	options?: AddEventListenerOptions,
): void {
	const add = () => page.addEventListener(type, listener, options);
	add();
	const all = known.get(page);
	if (all) {
		all.push(add);
		return;
	}
	const own = [add];
	known.set(page, own);
	// A listener that is still there isn't added again.
	const addAgain = () => {
		for (const again of own) {
			again();
		}
	};
	new MutationObserver(addAgain).observe(page.document, { childList: true });
}
