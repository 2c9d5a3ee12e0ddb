import { isError } from "../tools/reason.ts";

const maxLength = 2000;

/** Nodes, materials, scenes: as JSON they would be endless. */
const isEngineObject = (value: object) => "getClassName" in value && ("getScene" in value || "getEngine" in value);

/** With the error behind it, which has the line of the script that failed. */
function formatError(error: Error, told: readonly unknown[] = []): string {
	const text = error.stack || `${error.name}: ${error.message}`;
	const { cause } = error;
	return isError(cause) && !told.includes(cause) ? `${text}\nCaused by ${formatError(cause, [...told, error])}` : text;
}

/** What the console panel shows of one argument of a console call. */
export function formatConsoleArgument(argument: unknown): string {
	if (isError(argument)) {
		return formatError(argument);
	}
	if (typeof argument !== "object" || argument === null) {
		return String(argument);
	}
	// As JSON, that of a failed connection would only say that the browser has made it. It has the class of its own page.
	if (Object.prototype.toString.call(argument).endsWith("Event]")) {
		const { type, target } = argument as Event;
		return [type, (target as { url?: string } | null)?.url].filter(Boolean).join(" ");
	}
	const json = isEngineObject(argument) ? undefined : tryToJson(argument);
	if (json === undefined) {
		const { getClassName, name } = argument as { getClassName?(): string; name?: string };
		return typeof getClassName === "function"
			? `[${getClassName.call(argument)} "${name ?? ""}"]`
			: Object.prototype.toString.call(argument);
	}
	return json.length > maxLength ? `${json.slice(0, maxLength)}…` : json;
}

/**
 * What the console panel shows of a console call. As in browsers, the first text may say where the other arguments go; the style
 * that belongs to "%c" is left out.
 */
export function formatConsoleCall(args: readonly unknown[]): string {
	const [first, ...others] = args;
	if (typeof first !== "string" || others.length === 0) {
		return args.map(formatConsoleArgument).join(" ");
	}
	const text = first.replace(/%[sdifoOc%]/g, (place) => {
		if (place === "%%") {
			return "%";
		}
		if (others.length === 0) {
			return place;
		}
		const argument = formatConsoleArgument(others.shift());
		if (place === "%d" || place === "%i") {
			return String(Number.parseInt(argument, 10));
		}
		if (place === "%f") {
			return String(Number.parseFloat(argument));
		}
		return place === "%c" ? "" : argument;
	});
	return [text, ...others.map(formatConsoleArgument)].join(" ");
}

/** Nothing for cycles, and for objects that have no JSON. */
function tryToJson(value: object): string | undefined {
	try {
		return JSON.stringify(value, (_, inner) => {
			if (/ (Map|Set)\]$/.test(Object.prototype.toString.call(inner))) {
				return [...inner];
			}
			// JSON has neither these numbers nor errors.
			const isLost = typeof inner === "bigint" || (typeof inner === "number" && !Number.isFinite(inner)) || isError(inner);
			return isLost ? String(inner) : inner;
		});
	} catch {
		return undefined;
	}
}
