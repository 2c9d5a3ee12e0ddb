import { chooseScriptValue, type ScriptAttachment as RunningAttachment } from "korvale-editor-tools";
import { getProjectAssetsRootUrl } from "../../../../tools/project-configuration.ts";
import type { ScriptProperty } from "../../../../tools/scripts/read-properties.ts";

/** A script attached to an object, as stored in the object's metadata under `scripts`. */
export interface ScriptAttachment extends RunningAttachment {
	/** Identifies the row in the list. */
	_id?: string;
}

/** The value that a field shows and a game gets, whether it was ever set or not. */
export function readScriptValue({ values = {} }: ScriptAttachment, { propertyKey, configuration, defaultValue }: ScriptProperty): unknown {
	return chooseScriptValue(configuration, Object.hasOwn(values, propertyKey) ? values[propertyKey]!.value : undefined, defaultValue);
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
