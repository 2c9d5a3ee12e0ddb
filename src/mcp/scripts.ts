import { paths } from "desktop-shell/page";
import type { Node, PlainRecord } from "korvale";
import { getScripts } from "../editor/layout/inspector/script/attach.ts";
import { readProperties } from "../editor/layout/inspector/script/find-properties.ts";
import { readScriptValue, type ScriptAttachment } from "../editor/layout/inspector/script/tools.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { isProjectTrusted } from "../tools/project-trust.ts";
import { reasonOf } from "../tools/reason.ts";
import type { ScriptProperty } from "../tools/scripts/read-properties.ts";
import { getProjectFolder, resolveProjectPath } from "./project.ts";
import { readConfined } from "./script-reader/read.ts";

/** Where the scripts of a project lie. */
export const sourceFolder = "src";

/** The absolute path of a script that an agent names by its path in the project. */
export async function resolveScriptPath(path: unknown): Promise<string> {
	getProjectFolder();
	return resolveProjectPath(path, sourceFolder).catch(() => {
		throw new Error(`Scripts must live under "src/". Got: ${path}`);
	});
}

/** The name by which objects refer to the script. */
export const getScriptKey = (absolutePath: string): string => paths.relative(paths.join(getProjectFolder(), sourceFolder), absolutePath);

export const findAttachment = (node: Node, key: string): ScriptAttachment | undefined =>
	getScripts(node)?.find((script) => script.key === key);

/** Compiles an attached script, and returns the properties that it exposes. Fails when it can't be compiled or run. */
export async function findAttachedProperties(script: ScriptAttachment): Promise<ScriptProperty[]> {
	const path = `${sourceFolder}/${script.key}`;
	const source = await resolveScriptPath(path);
	if (!(await isProjectTrusted(getProjectFolder()))) {
		throw new Error("The user has not trusted this project, so its scripts don't run, not even to tell their properties.");
	}
	const { output, problem } = await readProperties(projectConfiguration.path!, script.key, source, readConfined).catch((error) => {
		throw new Error(`Failed to compile "${path}":\n${reasonOf(error)}`);
	});
	if (problem) {
		throw new Error(`The properties of "${path}" can't be read: ${problem}`);
	}
	return output ?? [];
}

/** What agents get to know about the properties of a script. */
export const getScriptProperties = (script: ScriptAttachment, properties: readonly ScriptProperty[]): PlainRecord[] =>
	properties.map((property) => {
		const { propertyKey, label, configuration } = property;
		const { type, description, entityType, assetType, typeRestriction, min, max } = configuration as PlainRecord; // depends on the type
		const saved = readScriptValue(script, property);
		const value = type === "texture" ? ((saved as PlainRecord | null)?.["name"] ?? null) : saved;
		return { key: propertyKey, type, label, description, entityType, assetType, typeRestriction, min, max, value };
	});

/** When a script can't be read, the answer contains the reason and its saved values. */
export async function getAttachedScriptDescription(script: ScriptAttachment): Promise<PlainRecord> {
	const description = { path: `${sourceFolder}/${script.key}`, enabled: script.enabled };
	try {
		const properties = await findAttachedProperties(script);
		return { ...description, properties: getScriptProperties(script, properties) };
	} catch (error) {
		return { ...description, properties: [], compileError: reasonOf(error) };
	}
}
