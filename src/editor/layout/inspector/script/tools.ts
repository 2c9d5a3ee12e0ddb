import { getUsualScriptValue, type ScriptAttachment as RunningAttachment, type ScriptAttachmentValue } from "korvale-editor-tools";
import { getProjectAssetsRootUrl } from "../../../../tools/project-configuration.ts";
import type { ScriptProperty } from "../../../../tools/scripts/read-properties.ts";

/** A script on an object, as the object's metadata holds it in `scripts`. */
export interface ScriptAttachment extends RunningAttachment {
	/** Tells the rows of the list apart. */
	_id?: string;
}

/** Where an attachment keeps the values of its script's properties. */
export const scriptValues = "values";

type Configuration = ScriptProperty["configuration"];

/** What values of each type are in files. */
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

/** What was saved, else what the script says, else what is usual; of lists each component for itself. */
function chooseValue({ configuration, defaultValue }: ScriptProperty, saved: unknown): unknown {
	const last = getUsualScriptValue(configuration);
	// A value may have been saved when the property was of another type, whose fields and games can't read it.
	const choices = [saved, last === null ? null : defaultValue].filter(
		(value) => (Array.isArray(value) ? "list" : typeof value) === kinds[configuration.type],
	);
	return Array.isArray(last)
		? last.map((component, index) => (choices as unknown[][]).map((list) => list[index]).find((found) => found != null) ?? component)
		: (choices[0] ?? last);
}

type Values = Record<string, ScriptAttachmentValue>;

const getSaved = (saved: Values | undefined, key: string) => (saved && Object.hasOwn(saved, key) ? saved[key] : undefined);

/** What a property shows and a game gets, whether or not it was ever saved. */
export function readScriptValue(script: ScriptAttachment, property: ScriptProperty): unknown {
	const value = getSaved(script[scriptValues], property.propertyKey)?.value;
	return Object.hasOwn(kinds, property.configuration.type) ? chooseValue(property, value) : (value ?? null);
}

/**
 * Saved values in line with the properties that a script shows today: what was saved stays, new ones begin as the script says,
 * those that are gone are left out.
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

/** Part of an edit: a script on another branch may still show what is forgotten here. */
export function computeDefaultValuesForObject(script: ScriptAttachment, output: readonly ScriptProperty[]): void {
	script[scriptValues] = alignScriptValues(script[scriptValues], output);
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
