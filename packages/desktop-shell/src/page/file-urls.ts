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

type Translate = <T>(url: T) => T | string;
type Source = { src: string };

/** Both `image.src = path` and `setAttribute("src", path)`, which the UI framework uses. */
function translateSource({ prototype }: abstract new () => HTMLElement & Source, translate: Translate): void {
	const { get, set } = Object.getOwnPropertyDescriptor(prototype, "src")!; // all browsers have it there
	Object.defineProperty(prototype, "src", {
		configurable: true,
		enumerable: true,
		get,
		set(value: unknown) {
			set!.call(this, translate(value));
		},
	});
	const { setAttribute } = prototype;
	prototype.setAttribute = function (name: string, value: string) {
		setAttribute.call(this, name, name === "src" ? String(translate(value)) : value);
	};
}

/** For pages, their frames and their own workers. `find` may lead a URL elsewhere first. */
export function installFileUrls(page: typeof globalThis = globalThis, find = (url: string): string => url): void {
	const translate: Translate = (url) => toUrl(typeof url === "string" ? find(url) : url);
	const { fetch, XMLHttpRequest, Audio } = page;
	page.fetch = (input, init) => fetch(translate(input), init);
	const { open } = XMLHttpRequest.prototype;
	XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, method: string, url: string | URL, ...rest: unknown[]) {
		// The method has two signatures, which differ in the number of arguments.
		return (open as (...args: unknown[]) => void).call(this, method, translate(url), ...rest);
	} as typeof open;
	if (Audio) {
		for (const element of [page.HTMLImageElement, page.HTMLMediaElement, page.HTMLSourceElement]) {
			translateSource(element, translate);
		}
		page.Audio = new Proxy(Audio, { construct: (type, urls, newTarget) => Reflect.construct(type, urls.map(translate), newTarget) });
	}
}
