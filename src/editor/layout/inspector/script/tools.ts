import { getUsualScriptValue, type ScriptAttachment as RunningAttachment, type ScriptAttachmentValue } from "korvale-editor-tools";
import { getProjectAssetsRootUrl } from "../../../../tools/project-configuration.ts";
import type { ScriptProperty } from "../../../../tools/scripts/read-properties.ts";

/** A script attached to an object, as stored in the object's metadata under `scripts`. */
export interface ScriptAttachment extends RunningAttachment {
	/** Identifies the row in the list. */
	_id?: string;
}

/** Where an attachment keeps the values of its script's properties. */
export const scriptValues = "values";

type Configuration = ScriptProperty["configuration"];

/** The stored form of each type. */
const kinds: Record<Configuration["type"], "boolean" | "number" | "string" | "list" | "object"> = {
	boolean: "boolean",
	number: "number",
	string: "string",
	vector2: "list",
	vector3: "list",
	color3: "list",
	color4: "list",
	keymap: "number",
	entity: "string",
	texture: "object",
	asset: "string",
};

/** The saved value, or else the script's default, or else that of the type. For lists, each component separately. */
function chooseValue({ configuration, defaultValue }: ScriptProperty, saved: unknown): unknown {
	const last = getUsualScriptValue(configuration);
	// The value may have been saved when the property had another type, which its present field and games can't read.
	const choices = [saved, last === null ? null : defaultValue].filter(
		(value) => (Array.isArray(value) ? "list" : typeof value) === kinds[configuration.type],
	);
	return Array.isArray(last)
		? last.map((component, index) => (choices as unknown[][]).map((list) => list[index]).find((found) => found != null) ?? component)
		: (choices[0] ?? last);
}

type Values = Record<string, ScriptAttachmentValue>;

const getSaved = (saved: Values | undefined, key: string) => (saved && Object.hasOwn(saved, key) ? saved[key] : undefined);

/** The value that a field shows and a game gets, whether it was ever saved or not. */
export function readScriptValue(script: ScriptAttachment, property: ScriptProperty): unknown {
	const value = getSaved(script[scriptValues], property.propertyKey)?.value;
	return Object.hasOwn(kinds, property.configuration.type) ? chooseValue(property, value) : (value ?? null);
}

/**
 * Updates saved values to the present properties of a script: existing values are kept, new properties get the script's defaults,
 * and others are removed.
 */
export function alignScriptValues(saved: Values | undefined, output: readonly ScriptProperty[]): Values {
	const values: Values = {};
	for (const property of output) {
		const { propertyKey, configuration } = property;
		const former = getSaved(saved, propertyKey);
		const { type, description } = configuration;
		if (Object.hasOwn(kinds, type)) {
			values[propertyKey] = { type, ...(description !== undefined && { description }), value: chooseValue(property, former?.value) };
		} else if (former) {
			values[propertyKey] = former;
		}
	}
	return values;
}

/** Only call it as part of an edit: on another branch, the script may still have the removed properties. */
export function computeDefaultValuesForObject(script: ScriptAttachment, output: readonly ScriptProperty[]): void {
	script[scriptValues] = alignScriptValues(script[scriptValues], output);
}

/** Where the sources of a project's scripts lie. */
export const getScriptsFolder = (): string | null => {
	const root = getProjectAssetsRootUrl();
	return root && `${root}src/`;
};

/** The name of a script within the project; null for other files. */
export function getScriptKey(absolutePath: string): string | null {
	const folder = getScriptsFolder();
	const path = absolutePath.replaceAll("\\", "/");
	return folder && path.startsWith(folder) && /\.tsx?$/i.test(path) ? path.slice(folder.length) : null;
}
