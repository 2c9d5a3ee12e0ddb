// Node's `util`, as far as packages of plug-ins commonly use it.

type Callback = (error: unknown, value?: unknown) => void;
type Callable = (...args: unknown[]) => unknown;

/**
 * Comes from the global symbol registry, so functions that other code has marked with the same key
 * are recognised.
 */
const custom = Symbol.for("nodejs.util.promisify.custom");

/**
 * A function's own promise version wins and is returned as it is. Otherwise `original` gets a
 * callback as its last argument and keeps the caller's `this`, which an arrow function here would
 * lose.
 */
function promisify(original: Callable & { [custom]?: Callable }): Callable {
	return (
		original[custom] ??
		function (this: unknown, ...args: unknown[]) {
			return new Promise((resolve, reject) => {
				const done: Callback = (error, value) => (error ? reject(error) : resolve(value));
				original.call(this, ...args, done);
			});
		}
	);
}

function inspect(value: unknown): string {
	const seen = new WeakSet<object>();
	// The replacer turns into text what `JSON.stringify` would throw on or leave out: bigints,
	// functions, symbols and cycles.
	const text = JSON.stringify(
		value,
		(_, member) => {
			if (typeof member === "bigint" || typeof member === "function" || typeof member === "symbol") {
				return String(member);
			}
			if (typeof member === "object" && member !== null) {
				if (seen.has(member)) {
					return "[Circular]";
				}
				seen.add(member);
			}
			return member;
		},
		2,
	);
	return typeof value === "string" ? `'${value}'` : (text ?? String(value));
}

const asText = (value: unknown) =>
	typeof value === "string" ? value : value instanceof Error ? (value.stack ?? String(value)) : inspect(value);

/**
 * `%d` needs the whole text to be a number, `%i` only its start: "12px" gives NaN and 12.
 */
const placeholders: Record<string, (value: unknown) => string> = {
	"%s": asText,
	"%d": (value) => String(Number(value)),
	"%i": (value) => String(Number.parseInt(String(value), 10)),
	"%f": (value) => String(Number.parseFloat(String(value))),
	"%j": (value) => JSON.stringify(value),
	"%o": inspect,
	"%O": inspect,
};

/**
 * Placeholders take values from the left; those without a value stay as written, and left-over
 * values are appended: `format("%s is %d%%", "a", "7", "b")` gives "a is 7% b".
 */
function format(...values: unknown[]): string {
	const [first, ...rest] = values;
	const text =
		typeof first === "string"
			? first.replace(/%[sdifjoO%]/g, (match) => (match === "%%" ? "%" : rest.length > 0 ? placeholders[match]!(rest.shift()) : match))
			: asText(first);
	return [text, ...rest.map(asText)].join(" ");
}

export const util = {
	format,
	inspect,
	promisify: Object.assign(promisify, { custom }),
	callbackify:
		(original: (...args: unknown[]) => Promise<unknown>) =>
		(...args: unknown[]) => {
			const callback = args.pop() as Callback;
			original(...args).then((value) => callback(null, value), callback);
		},
	// Links only the prototypes: methods that `child.prototype` already has are kept, and static
	// members aren't inherited.
	inherits(child: { prototype: object }, parent: { prototype: object }) {
		Object.setPrototypeOf(child.prototype, parent.prototype);
	},
	deprecate: <T>(original: T): T => original,
	debuglog: () => () => {},
	isDeepStrictEqual: (a: unknown, b: unknown) => inspect(a) === inspect(b),
	types: {
		isDate: (value: unknown) => value instanceof Date,
		isPromise: (value: unknown) => value instanceof Promise,
		isRegExp: (value: unknown) => value instanceof RegExp,
		isUint8Array: (value: unknown) => value instanceof Uint8Array,
	},
	TextEncoder,
	TextDecoder,
};
