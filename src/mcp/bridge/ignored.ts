import { tools } from "../descriptions/index.ts";

// Arguments that the editor would ignore without an error. Agents would believe that they had an effect.

type Call = Readonly<Record<string, unknown>>;

const quote = (names: readonly string[]) => names.map((name) => `"${name}"`).join(", ");

function tellUnknown(owner: string, given: unknown, known: readonly string[]): string[] {
	const unknown = Object.keys(given ?? {}).filter((name) => !known.includes(name));
	return unknown.length > 0 ? [`${owner} takes no ${quote(unknown)}${known.length > 0 ? `, but ${quote(known)}` : ""}.`] : [];
}

const getArguments = (name: unknown) => (Object.hasOwn(tools, String(name)) ? tools[String(name)]!.arguments : null);

/** Those of an entry of a batch. The editor also accepts a text there, and reports itself what it can't use. */
const getData = (action: Call | null): Call => Object(typeof action?.["data"] === "string" ? {} : action?.["data"]) as Call;

/** The calls that a batch makes. */
const getActions = (name: string, { actions }: Call): Call[] => (name === "execute_batch" && Array.isArray(actions) ? actions : []);

/** Arguments that a tool doesn't have. */
export function findUnknown(name: string, data: Call): string[] {
	const known = getArguments(name);
	return [
		...(known ? tellUnknown(name, data, Object.keys(known)) : []),
		...getActions(name, data).flatMap((action) => tellUnknown('An entry of "actions"', action, ["endpoint", "data"])),
		...getActions(name, data).flatMap((action) => findUnknown(String(action?.["endpoint"]), getData(action))),
	];
}

/** Values that an argument doesn't offer. Tools then use its default. */
export function findWrongChoices(name: string, data: Call): string[] {
	const wrong = Object.entries(getArguments(name) ?? {}).filter(
		([argument, { enum: choices }]) => choices && (data[argument] ?? null) !== null && !choices.includes(data[argument] as string),
	);
	return [
		...wrong.map(([argument, { enum: choices = [] }]) => `"${argument}" of ${name} is one of ${quote(choices)}.`),
		...getActions(name, data).flatMap((action) => findWrongChoices(String(action?.["endpoint"]), getData(action))),
	];
}
