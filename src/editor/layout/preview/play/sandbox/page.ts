import { type Callable, isCalledByGame, replace, replaceAccessor, type Sandbox } from "./replace.ts";

// What a game has begun in the page: timers, listeners, elements, and what goes on by itself.

const timers = [
	{ start: "setTimeout", clear: "clearTimeout", isOnce: true },
	{ start: "setInterval", clear: "clearInterval", isOnce: false },
	{ start: "requestAnimationFrame", clear: "cancelAnimationFrame", isOnce: true },
	{ start: "requestIdleCallback", clear: "cancelIdleCallback", isOnce: true },
];

export function keepTimers(sandbox: Sandbox) {
	for (const { start, clear, isOnce } of timers) {
		const running = new Set<unknown>();
		const originalClear = (globalThis as unknown as Record<string, Callable>)[clear]!;
		sandbox.restore.push(() => {
			for (const id of running) {
				originalClear.call(globalThis, id);
			}
		});
		replace(sandbox, globalThis, start, (original) => (callback, ...rest) => {
			if (!isCalledByGame(sandbox)) {
				return original.call(globalThis, callback, ...rest);
			}
			const run = (...values: unknown[]) => {
				running.delete(id);
				return (callback as Callable).apply(globalThis, values);
			};
			const id = original.call(globalThis, isOnce && typeof callback === "function" ? run : callback, ...rest);
			running.add(id);
			return id;
		});
		replace(sandbox, globalThis, clear, (original) => (id) => {
			running.delete(id);
			return original.call(globalThis, id);
		});
	}
}

interface Listening {
	target: EventTarget;
	type: string;
	listener: unknown;
	capture: boolean;
}

const isCapture = (options: unknown) =>
	typeof options === "object" ? (options as AddEventListenerOptions | null)?.capture === true : options === true;

export function keepPageEvents(sandbox: Sandbox) {
	const listening = new Map<EventTarget, Listening[]>();
	const { prototype } = EventTarget;
	const remove = prototype.removeEventListener as unknown as Callable;
	sandbox.restore.push(() => {
		for (const { target, type, listener, capture } of [...listening.values()].flat()) {
			remove.call(target, type, listener, capture);
		}
	});
	replace(
		sandbox,
		prototype,
		"addEventListener",
		(original) =>
			function (this: unknown, type, listener, options) {
				const target = (this ?? globalThis) as EventTarget;
				original.call(target, type, listener, options);
				// What is no part of the page ends with the game's own objects.
				if ((target instanceof Node || target === window) && isCalledByGame(sandbox)) {
					listening.set(target, [...(listening.get(target) ?? []), { target, type: String(type), listener, capture: isCapture(options) }]);
				}
			},
	);
	replace(
		sandbox,
		prototype,
		"removeEventListener",
		(original) =>
			function (this: unknown, type, listener, options) {
				const target = (this ?? globalThis) as EventTarget;
				original.call(target, type, listener, options);
				const left = listening
					.get(target)
					?.filter((one) => one.type !== type || one.listener !== listener || one.capture !== isCapture(options));
				left?.length ? listening.set(target, left) : listening.delete(target);
			},
	);
	for (const target of [window, document, document.body, sandbox.editor.layout.preview.engine?.inputElement]) {
		keepHandlers(sandbox, target as unknown as Record<string, unknown>);
	}
}

/** `window.onkeydown = …` */
function keepHandlers({ restore }: Sandbox, target: Record<string, unknown> | null | undefined) {
	const handlers: [string, unknown][] = [];
	for (const name in target) {
		if (name.startsWith("on")) {
			handlers.push([name, target[name]]);
		}
	}
	restore.push(() => {
		for (const [name, handler] of handlers) {
			if (target![name] !== handler) {
				target![name] = handler;
			}
		}
	});
}

/** Buttons and texts that the game has put over the page. */
export function keepElements(sandbox: Sandbox) {
	const made: WeakRef<Element>[] = [];
	sandbox.restore.push(() => {
		for (const element of made.flatMap((reference) => reference.deref() ?? [])) {
			element.remove();
			if (element instanceof HTMLMediaElement) {
				element.pause();
			}
		}
	});
	replace(
		sandbox,
		Document.prototype,
		"createElement",
		(original) =>
			function (this: unknown, ...args) {
				const element = original.apply(this, args) as Element;
				if (isCalledByGame(sandbox)) {
					made.push(new WeakRef(element));
				}
				return element;
			},
	);
}

/**
 * The viewport stands for the body of the game's page: a title screen would cover Stop and all of the editor, and new HTML or text
 * for the body would remove the editor with all unsaved work.
 */
export function placeElements(sandbox: Sandbox) {
	const { body } = document;
	const canvas = sandbox.editor.layout.preview.engine?.getRenderingCanvas();
	const viewport = canvas?.parentElement;
	if (!viewport) {
		return;
	}
	// Like a page of its own: whatever is fixed or absolute in it counts from its corner, and nothing reaches beyond it.
	viewport.style.contain = "layout paint";
	sandbox.restore.push(() => {
		viewport.style.removeProperty("contain");
		if (canvas.parentElement !== viewport) {
			viewport.prepend(canvas);
		}
		// Elements from HTML text are known to nobody else.
		for (const node of [...viewport.childNodes].filter((node) => node !== canvas)) {
			node.remove();
		}
	});
	const findPlace = (element: unknown) => (element === body && isCalledByGame(sandbox) ? viewport : element);
	for (const [{ prototype }, ...names] of [
		[Node, "appendChild"],
		[Element, "append", "prepend", "replaceChildren", "insertAdjacentElement", "insertAdjacentHTML"],
	] as const) {
		for (const name of names) {
			replace(
				sandbox,
				prototype,
				name,
				(original) =>
					function (this: unknown, ...args) {
						return original.apply(findPlace(this), args);
					},
			);
		}
	}
	for (const [type, name] of [
		[Element, "innerHTML"],
		[HTMLElement, "innerText"],
		[Node, "textContent"],
	] as const) {
		replaceAccessor(sandbox, type, name, ({ get, set }) => ({
			get() {
				return get.call(findPlace(this));
			},
			set(text) {
				set.call(findPlace(this), text);
			},
		}));
	}
	replace(
		sandbox,
		Node.prototype,
		"removeChild",
		(original) =>
			function (this: unknown, child) {
				return original.call(this === body && (child as Node | null)?.parentNode === viewport ? viewport : this, child);
			},
	);
}

/** What goes on by itself, with nothing of the game left: sounds, connections, other threads. */
const sources: Record<string, (source: never) => unknown> = {
	Audio: (audio: HTMLAudioElement) => audio.pause(),
	AudioContext: (context: AudioContext) => context.state !== "closed" && context.close(),
	EventSource: (source: EventSource) => source.close(),
	WebSocket: (socket: WebSocket) => socket.close(),
	Worker: (worker: Worker) => worker.terminate(),
};

export function keepSources(sandbox: Sandbox) {
	const page = globalThis as unknown as Record<string, new (...args: unknown[]) => object>;
	for (const [name, end] of Object.entries(sources)) {
		const original = page[name]!;
		const made: WeakRef<object>[] = [];
		const construct = (type: typeof original, args: unknown[], newTarget: typeof original) => {
			const source: object = Reflect.construct(type, args, newTarget);
			// The engine makes some on behalf of the game, and goes on using them.
			const call = { stack: "" };
			Error.captureStackTrace(call, construct);
			if (call.stack.split("\n")[1]?.includes(sandbox.codeFolder)) {
				made.push(new WeakRef(source));
			}
			return source;
		};
		page[name] = new Proxy(original, { construct });
		sandbox.restore.push(() => {
			page[name] = original;
			for (const source of made) {
				const left = source.deref();
				if (left) {
					end(left as never); // of the class that this row names
				}
			}
		});
	}
}
