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

/** One value, or one for each component; null for objects and files, which no script can name beforehand. */
const usualValues: Record<Configuration["type"], (configuration: Configuration) => unknown> = {
	boolean: () => false,
	number: getLimit,
	string: () => "",
	vector2: (configuration) => Array(2).fill(getLimit(configuration)),
	vector3: (configuration) => Array(3).fill(getLimit(configuration)),
	color3: () => [1, 1, 1],
	color4: () => [1, 1, 1, 1],
	keymap: () => 0,
	entity: () => null,
	texture: () => null,
	asset: () => null,
};

function chooseValue({ configuration, defaultValue }: ScriptProperty, saved: unknown): unknown {
	const usual = usualValues[configuration.type](configuration);
	if (usual === null) {
		return saved ?? null;
	}
	if (!Array.isArray(usual)) {
		return saved ?? defaultValue ?? usual;
	}
	const [savedList, defaultList] = [saved, defaultValue].map((list) => (Array.isArray(list) ? list : []));
	return usual.map((component, index) => savedList![index] ?? defaultList![index] ?? component);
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
		if (Object.hasOwn(usualValues, type)) {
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
