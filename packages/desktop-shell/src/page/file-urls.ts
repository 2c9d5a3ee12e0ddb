// Allows absolute paths as URLs. The browser would cut off a name at "#", decode "%41" to "A" and take "C:" for a scheme, so
// paths are converted to URLs when they are passed to the browser. Everything else stays the same.

const escapeName = (part: string) => part.replace(/[%#?\\]/g, encodeURIComponent);

/** Only escapes what the server couldn't restore: it looks for the literal path first. */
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

/** Both `image.src = path` and `setAttribute("src", path)`, which the UI framework uses. */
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
		// The method has two signatures, which differ in the number of arguments.
		return (open as (...args: unknown[]) => void).call(this, method, toUrl(url), ...rest);
	} as typeof open;
	if (typeof HTMLImageElement !== "undefined") {
		translateSource(HTMLImageElement);
		translateSource(HTMLMediaElement);
		translateSource(HTMLSourceElement);
	}
}
