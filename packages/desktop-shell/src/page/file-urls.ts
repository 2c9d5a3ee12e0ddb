// An absolute path is a URL. The browser would cut a name at "#", take "%41" for "A" and "C:" for a scheme:
// so paths are written as URLs where they are handed over. Everything else passes unchanged.

const escapeName = (part: string) => part.replace(/[%#?\\]/g, encodeURIComponent);

/** Only what the server can't read from the plain text is escaped; it looks for the literal file first. */
function toUrl<T>(value: T): T | string {
	if (typeof value !== "string" || !/^(?:\/(?![/~])|[a-z]:[\\/])/i.test(value)) {
		return value;
	}
	if (value.startsWith("/") && !/[%#?\\]/.test(value)) {
		return value;
	}
	const path = value.startsWith("/") ? value : `/${value.replaceAll("\\", "/")}`;
	return path.split("/").map(escapeName).join("/");
}

type Source = { src: string };

/** `image.src = path`, and `setAttribute("src", path)` as the UI framework does it. */
function translateSource(element: (abstract new () => HTMLElement & Source) | undefined): void {
	const prototype = element?.prototype;
	const property = prototype && Object.getOwnPropertyDescriptor(prototype, "src");
	if (!prototype || !property?.set) {
		return;
	}
	const { get, set } = property;
	Object.defineProperty(prototype, "src", {
		configurable: true,
		enumerable: true,
		get,
		set(value: unknown) {
			set.call(this, toUrl(value));
		},
	});
	const { setAttribute } = Element.prototype;
	prototype.setAttribute = function (name: string, value: string) {
		setAttribute.call(this, name, name === "src" ? String(toUrl(value)) : value);
	};
}

/** For pages and their own workers. */
export function installFileUrls(): void {
	const { fetch, XMLHttpRequest } = globalThis;
	globalThis.fetch = (input, init) => fetch(toUrl(input), init);
	const { open } = XMLHttpRequest.prototype;
	XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, method: string, url: string | URL, ...rest: unknown[]) {
		// The method has two forms, told apart by the number of arguments.
		return (open as (...args: unknown[]) => void).call(this, method, toUrl(url), ...rest);
	} as typeof open;
	if (typeof HTMLImageElement !== "undefined") {
		translateSource(HTMLImageElement);
		translateSource(HTMLMediaElement);
		translateSource(HTMLSourceElement);
	}
}
