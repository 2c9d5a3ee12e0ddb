import { adoptFrame, listenIn, type PageWindow, paths } from "desktop-shell/page";
import { createOwnStorage } from "./own-storage.ts";
import emptyPage from "./page.html?url";
import { replace, type Sandbox } from "./replace.ts";
import { findRequested } from "./requests.ts";

// The page of a game is a frame over the viewport. Its elements, listeners, timers and connections end with it.

/** The game can't lead the editor's own page elsewhere: it lacks that right. */
const rights = ["scripts", "same-origin", "forms", "modals", "pointer-lock", "popups", "popups-to-escape-sandbox", "downloads"];

export function openFrame(canvas: HTMLElement): { frame: HTMLIFrameElement; loaded: Promise<unknown> } {
	const frame = document.createElement("iframe");
	frame.title = "Game";
	frame.src = emptyPage;
	frame.sandbox.add(...rights.map((right) => `allow-${right}`));
	// Below the toolbar: many games have their score and buttons at the upper edge. What is dragged over the frame in the editor, such as
	// the edge of a panel, goes on.
	frame.className = "absolute top-9.5 h-[calc(100%-(--spacing(9.5)))] w-full bg-white in-[:root:active]:not-active:pointer-events-none";
	const loaded = new Promise((resolve) => frame.addEventListener("load", resolve, { once: true }));
	canvas.after(frame);
	return { frame, loaded };
}

/** The game's page shows what the engine draws, and takes the user's input. */
export function showInFrame(sandbox: Sandbox): void {
	const { engine, canvas, page, restore } = sandbox;
	const view = engine.views.find(({ target }) => target === canvas)!; // the viewport's
	const surface = page.document.querySelector("canvas")!; // see page.html
	// A view with a fixed size is letterboxed.
	surface.style.background = view.customResize ? "black" : "";
	view.target = surface;
	engine.inputElement = surface;
	replace(sandbox, engine, "getRenderingCanvas", () => () => surface);
	restore.push(() => {
		engine.inputElement = view.target = canvas;
		// The keyboard goes back from the game to the viewport.
		if (document.activeElement === page.frameElement) {
			canvas.focus({ preventScroll: true });
		}
	});
}

/** Whoever remembers the copy of an event must not keep the game's page with it. */
function copyValues(event: Event): UIEventInit {
	const values: Record<string, unknown> = {};
	for (const name in event) {
		values[name] = event[name as keyof Event];
	}
	return Object.assign(values, { view: window });
}

/** Keys of the editor also count in the game, and a click there takes the keyboard from the panels. */
export function passEvents({ canvas, page, restore }: Sandbox): void {
	releaseOutside(page, restore);
	listenIn(page, "keydown", (event) => isCrouching(event, page) && event.preventDefault(), { capture: true });
	for (const [type, Kind] of [
		["pointerdown", PointerEvent],
		["pointermove", PointerEvent],
		["pointerup", PointerEvent],
		["pointercancel", PointerEvent],
		["keydown", KeyboardEvent],
		["keyup", KeyboardEvent],
	] as const) {
		listenIn(page, type, (event: Event) => {
			if (type === "keydown" && isCrouching(event as KeyboardEvent, page)) {
				return;
			}
			const copy = new Kind(type, copyValues(event));
			canvas.dispatchEvent(copy);
			if (copy.defaultPrevented) {
				event.preventDefault();
			}
		});
	}
}

/** Also while the pointer is locked: "Save" and "Play Scene". */
const keptKeys = ["S", "B"];

/** In games that lock the pointer, Ctrl mostly means to crouch. Together with Q, to lean, the editor would quit. */
export function isCrouching(event: KeyboardEvent, page: PageWindow): boolean {
	return event.isTrusted && event.ctrlKey && page.document.pointerLockElement !== null && !keptKeys.includes(event.key.toUpperCase());
}

/** Who holds a key in the game and clicks into a panel releases it there. The game would never know, and go on walking. */
function releaseOutside(page: PageWindow, restore: Sandbox["restore"]) {
	const held = new Set<string>();
	listenIn(page, "keydown", ({ code }) => held.add(code), { capture: true });
	listenIn(page, "keyup", ({ code }) => held.delete(code), { capture: true });
	const release = (event: KeyboardEvent) => {
		if (held.has(event.code)) {
			(page.document.activeElement ?? page.document).dispatchEvent(new page.KeyboardEvent("keyup", event));
		}
	};
	window.addEventListener("keyup", release, true);
	restore.push(() => window.removeEventListener("keyup", release, true));
}

/** In many games, "Play again" reloads the page and "Quit" closes it, or ends the engine. */
export function keepWindow(sandbox: Sandbox): void {
	const { editor, control, engine, page, projectFolder, restore } = sandbox;
	adoptFrame(page, paths.join(projectFolder, "public"), (url) => findRequested(sandbox, url));
	let isLeaving = false;
	const leave = (go: () => void) => {
		if (!isLeaving) {
			isLeaving = true;
			// As in a page of its own, the script goes on to its end first.
			setTimeout(() => page.closed || go());
		}
	};
	page.close = () => leave(control.stop);
	replace(sandbox, engine, "dispose", () => page.close);
	const [own, outer] = [page, window].map((owner) => Reflect.get(owner, "navigation") as EventTarget); // its type comes only with extra declarations
	own!.addEventListener("navigate", (event) => {
		const { navigationType, destination, downloadRequest } = event as NavigateEvent;
		if (destination.sameDocument || downloadRequest !== null) {
			return;
		}
		event.preventDefault();
		if (navigationType === "reload") {
			leave(control.restart);
		} else {
			editor.layout.console.warn(`The game tried to open ${destination.url}. It can't leave its page while it runs in the editor.`);
		}
	});
	// In a page of its own, `top` is the game's window. Here it is the editor's, with all unsaved work.
	const keepEditor = (event: Event) => {
		if ((event as NavigateEvent).navigationType === "reload") {
			event.preventDefault();
			leave(control.restart);
		}
	};
	outer!.addEventListener("navigate", keepEditor);
	restore.push(() => outer!.removeEventListener("navigate", keepEditor));
	replace(sandbox, window, "close", () => page.close);
}

interface NavigateEvent extends Event {
	navigationType: string;
	destination: { url: string; sameDocument: boolean };
	/** The name for the file; null if the page itself would change. */
	downloadRequest: string | null;
}

/** Of these classes is what the engine hands out or throws. */
const plainClasses = /^(Object|Map|Set|Date|Promise|ArrayBuffer|DataView|Blob|DOMException)$|(Array|Error)$/;

/** `error instanceof Error` is true in the built game, also for an error of the engine. */
export function shareClasses({ page }: Sandbox): void {
	const isInstance = Function.prototype[Symbol.hasInstance];
	for (const name of Object.getOwnPropertyNames(page).filter((name) => plainClasses.test(name))) {
		// Both pages have the same classes.
		const [own, outer] = [page, window].map((owner) => Reflect.get(owner, name)) as [FunctionConstructor, FunctionConstructor];
		Object.defineProperty(own, Symbol.hasInstance, {
			writable: true,
			value(this: FunctionConstructor, value: unknown) {
				// Classes that extend this one inherit it.
				return isInstance.call(this, value) || (this === own && isInstance.call(outer, value));
			},
		});
	}
}

/** The bundler's, by which compiled functions name what they hold, and wait. */
const helpers = `
	var __name = (target, value) => Object.defineProperty(target, "name", { value, configurable: true });
	var __async = (self, args, body) => new Promise((resolve, reject) => {
		const steps = body.apply(self, args);
		const go = (how) => (value) => {
			try {
				const step = steps[how](value);
				step.done ? resolve(step.value) : Promise.resolve(step.value).then(go("next"), go("throw"));
			} catch (error) {
				reject(error);
			}
		};
		go("next")();
	});
`;

/** Some games make a script from the text of a function, mostly for a worker. There, the bundler's helpers are missing. */
export function giveHelpers({ page }: Sandbox): void {
	page.eval(helpers);
	page.Blob = new Proxy(page.Blob, {
		construct(target, [parts, ...options], type) {
			const needsHelpers = Array.isArray(parts) && parts.some((part) => typeof part === "string" && /__(name|async)\(/.test(part));
			return Reflect.construct(target, [needsHelpers ? [helpers, ...parts] : parts, ...options], type);
		},
	});
}

/** All pages share one storage, with the editor's settings in it. */
export function giveStorage({ page, projectFolder }: Sandbox): void {
	for (const name of ["localStorage", "sessionStorage"] as const) {
		Object.defineProperty(page, name, { value: createOwnStorage(window[name], `${projectFolder}:`) });
	}
}
