import { Yielder } from "../tools/yielder.ts";

/** Long enough that few parts make up a file, short enough that none blocks the main thread for long. */
const partLength = 200_000;

/** A large record as JSON without indentation, built in pieces so that the main thread is never blocked for long. */
export async function toJsonBlob(record: object): Promise<Blob> {
	const yielder = new Yielder();
	await yielder.yieldNow();
	const parts: Blob[] = [];
	let text = "{";
	const add = (more: string) => {
		text += more;
		if (text.length > partLength) {
			parts.push(new Blob([text]));
			text = "";
		}
	};
	let separator = "";
	for (const [key, value] of Object.entries(record).filter(([, value]) => value !== undefined)) {
		add(`${separator}${JSON.stringify(key)}:`);
		separator = ",";
		if (!Array.isArray(value)) {
			add(JSON.stringify(value));
			await yielder.yieldIfDue();
			continue;
		}
		for (const [index, element] of value.entries()) {
			add(`${index === 0 ? "[" : ","}${JSON.stringify(element) ?? "null"}`);
			await yielder.yieldIfDue();
		}
		add(value.length === 0 ? "[]" : "]");
	}
	return new Blob([...parts, `${text}}`]);
}
