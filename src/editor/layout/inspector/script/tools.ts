import type { ScriptAttachment as RunningAttachment, ScriptAttachmentValue } from "korvale-editor-tools";
import { getProjectAssetsRootUrl } from "../../../../tools/project-configuration.ts";
import type { ScriptProperty } from "../../../../tools/script-worker.ts";

/** A script on an object, as the object's metadata holds it in `scripts`. */
export interface ScriptAttachment extends RunningAttachment {
	/** Tells the rows of the list apart. */
	_id?: string;
}

/** Where an attachment keeps the values of its script's properties. */
export const scriptValues = "values";

type Configuration = ScriptProperty["configuration"];

const getLimit = (configuration: Configuration) =>
	("min" in configuration ? configuration.min : undefined) ?? ("max" in configuration ? configuration.max : undefined) ?? 0;

interface PropertyType {
	/** What values of the type are in files. */
	kind: "boolean" | "number" | "string" | "list" | "object";
	/** What counts without a value; null for objects and files, which no script can name beforehand. */
	usual(configuration: Configuration): unknown;
}

const types: Record<Configuration["type"], PropertyType> = {
	boolean: { kind: "boolean", usual: () => false },
	number: { kind: "number", usual: getLimit },
	string: { kind: "string", usual: () => "" },
	vector2: { kind: "list", usual: (configuration) => Array(2).fill(getLimit(configuration)) },
	vector3: { kind: "list", usual: (configuration) => Array(3).fill(getLimit(configuration)) },
	color3: { kind: "list", usual: () => [1, 1, 1] },
	color4: { kind: "list", usual: () => [1, 1, 1, 1] },
	keymap: { kind: "number", usual: () => 0 },
	entity: { kind: "string", usual: () => null },
	texture: { kind: "object", usual: () => null },
	asset: { kind: "string", usual: () => null },
};

/** What was saved, else what the script says, else what is usual; of lists each component for itself. */
function chooseValue({ configuration, defaultValue }: ScriptProperty, saved: unknown): unknown {
	const { kind, usual } = types[configuration.type];
	const last = usual(configuration);
	// A value may have been saved when the property was of another type, whose fields and games can't read it.
	const choices = [saved, last === null ? null : defaultValue].filter((value) => (Array.isArray(value) ? "list" : typeof value) === kind);
	return Array.isArray(last)
		? last.map((component, index) => (choices as unknown[][]).map((list) => list[index]).find((found) => found != null) ?? component)
		: (choices[0] ?? last);
}

/**
 * Brings the saved values of a script in line with the properties that it shows today: what was saved stays, new ones begin
 * as the script says, those that are gone are forgotten.
 */
export function computeDefaultValuesForObject(script: ScriptAttachment, output: readonly ScriptProperty[]): void {
	const saved = script[scriptValues] ?? {};
	const values: Record<string, ScriptAttachmentValue> = {};
	for (const property of output) {
		const { propertyKey, configuration } = property;
		const former = Object.hasOwn(saved, propertyKey) ? saved[propertyKey] : undefined;
		const { type, description } = configuration;
		if (Object.hasOwn(types, type)) {
			values[propertyKey] = { type, ...(description !== undefined && { description }), value: chooseValue(property, former?.value) };
		} else if (former) {
			values[propertyKey] = former;
		}
	}
	script[scriptValues] = values;
}

/** Where the sources of a project's scripts lie. */
export const getScriptsFolder = (): string | null => {
	const root = getProjectAssetsRootUrl();
	return root && `${root}src/`;
};

/** The name of a script among those of the project; null for files that are none. */
export function getScriptKey(absolutePath: string): string | null {
	const folder = getScriptsFolder();
	const path = absolutePath.replaceAll("\\", "/");
	return folder && path.startsWith(folder) && /\.tsx?$/i.test(path) ? path.slice(folder.length) : null;
}
