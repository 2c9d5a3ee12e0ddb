/*
 * Saves a value that an agent gives for one inspector property of a script attached to a node. The
 * handler finds the node, the attached script and the property, then getScriptPropertyValue picks
 * a converter from a table by the property's type. Converters take loose input, such as text for a
 * number or a hex color, and throw a message the agent can act on when they can't use it. The
 * result is assigned through SavedValue as the last step that can change the script, so input
 * refused by a converter leaves the saved values as they were.
 */
import { files, paths } from "desktop-shell/page";
import { type PlainRecord, type Scene, Texture } from "korvale";
import { getSlot } from "../../assets/index.ts";
import { SavedValue } from "../../editor/layout/inspector/script/saved-value.ts";
import { configureImportedTexture } from "../../tools/node/imported.ts";
import { findShown, listShown } from "../../tools/scene/contents.ts";
import { getObjectPath } from "../../tools/scene/object-path.ts";
import type { ScriptProperty } from "../../tools/scripts/read-properties.ts";
import { UniqueNumber } from "../../tools/tools.ts";
import { readArgument } from "../arguments.ts";
import type { scriptValuesTools } from "../descriptions/script-values.ts";
import type { HandlersOf } from "../handler.ts";
import { getKeyDescription } from "../keys.ts";
import { checkIsThere, resolveEditableNode, resolveNode, toNodeSummary } from "../objects.ts";
import { getProjectFolder, resolveProjectPath } from "../project.ts";
import { findAttachedProperties, findAttachment, getScriptKey, getScriptProperties, resolveScriptPath, sourceFolder } from "../scripts.ts";
import { showChanged } from "../show.ts";

/**
 * Text is read by its leading number, so "2.5 m" gives 2.5 and "fast" gives NaN, which is refused.
 * Other values aren't converted: true and null fail the check too.
 */
function getNumber(value: unknown): number {
	const number = typeof value === "string" ? Number.parseFloat(value) : value;
	if (!Number.isFinite(number)) {
		throw new Error(`Invalid number: ${JSON.stringify(value)}.`);
	}
	return number as number;
}

/** Reads a list, or an object with a number for each of these letters. */
function toNumberArray(type: string, value: unknown, names: string): number[] {
	const components = [...names];
	const given = readArgument(value, "array");
	// Object() turns null or undefined into an empty object, so the lookups below give undefined
	// and end in the error message instead of a TypeError.
	const record = Object(given) as PlainRecord;
	// Extra items of a list are dropped: [1, 2, 3, 4] for "xyz" becomes [1, 2, 3]. A list that is
	// too short stays short, hence the length check that follows.
	const numbers = Array.isArray(given) ? given.slice(0, components.length) : components.map((name) => record[name]);
	if (numbers.length < components.length || !numbers.every(Number.isFinite)) {
		throw new Error(
			`Invalid ${type}: ${JSON.stringify(value)}. Give an array of ${components.length} numbers, or an object { ${components.join(", ")} }.`,
		);
	}
	return numbers;
}

/**
 * Takes "#rrggbb" and "#rrggbbaa" in either case; anything else must pass as a list or an object
 * of numbers.
 */
function toColorArray(type: string, value: unknown, names: string): number[] {
	if (typeof value !== "string" || !/^#([\da-f]{2}){3,4}$/i.test(value)) {
		return toNumberArray(type, value, names);
	}
	const parts = value.match(/[\da-f]{2}/gi)!.map((pair) => Number.parseInt(pair, 16) / 255); // there are three or four
	// The added 1 is the alpha of a color given without one: "#ff0000" for "rgba" gives [1, 0, 0,
	// 1]. The cut drops what the type has no room for, so "#FF800000" for "rgb" gives [1, 128 /
	// 255, 0].
	return [...parts, 1].slice(0, names.length);
}

/** The `code` of a keyboard event for this key: what the inspector saves when the user presses it there. */
function getKeyMapValue(value: unknown): number {
	if (typeof value === "string") {
		return getKeyDescription(value).keyCode;
	}
	if (!Number.isFinite(value)) {
		throw new Error(`Invalid key: ${JSON.stringify(value)}. Give a key like "w" or "Space", or a key code.`);
	}
	return value as number;
}

/**
 * What is saved is text that finds the object again, a path or a name, and not the object.
 */
function getEntityValue(scene: Scene, entityType: string, value: unknown): string {
	switch (entityType) {
		case "node":
		case "sound":
			// The value is passed as both ID and name, since an agent may give either.
			return getObjectPath(resolveNode(scene, value, value));
		case "animationGroup": {
			// A name wins over a unique ID. Number() lets the ID come as text, so "12" finds the
			// group 12 if no group is named "12".
			const group = findShown(scene, "animationGroups", "name", value) ?? findShown(scene, "animationGroups", "uniqueId", Number(value));
			if (!group) {
				const names =
					listShown(scene, "animationGroups")
						.map(({ name }) => name)
						.join(", ") || "none";
				throw new Error(`Animation group not found: ${value}. Available: ${names}.`);
			}
			return group.name;
		}
		case "particleSystem": {
			const system = findShown(scene, "particleSystems", "id", value) ?? findShown(scene, "particleSystems", "name", value);
			if (!system) {
				throw new Error(`Particle system not found: ${value}.`);
			}
			return getObjectPath(system);
		}
		default:
			throw new Error(`Unsupported entity type "${entityType}".`);
	}
}

async function getAssetValue(assetType: string, value: unknown): Promise<string> {
	if (typeof value !== "string") {
		throw new Error(`Invalid asset: ${JSON.stringify(value)}. Give the path of the asset in the project, e.g. "assets/weapon.json".`);
	}
	// One message serves both a path that can't be resolved and a file that isn't there.
	const notFound = () => new Error(`Asset not found in the project: ${value}.`);
	const path = await resolveProjectPath(value).catch(() => {
		throw notFound();
	});
	// A type without a slot has no list of extensions, and the check below is then skipped.
	const extensions = assetType === "json" ? [".json"] : getSlot(assetType)?.extensions;
	if (extensions && !extensions.includes(paths.extname(path).toLowerCase())) {
		throw new Error(`"${value}" is not a ${assetType} asset: expected a ${extensions[0]} file.`);
	}
	if (!(await files.exists(path))) {
		throw notFound();
	}
	// Saved relative to the project, so "./assets/wood.material" becomes "assets/wood.material".
	return paths.relative(getProjectFolder(), path);
}

/**
 * Unlike getAssetValue, this takes a path with no file behind it.
 */
async function getTextureValue(scene: Scene, value: unknown): Promise<unknown> {
	const path = await resolveProjectPath(value).catch(() => {
		throw new Error(`Invalid texture: ${JSON.stringify(value)}. Give the path of an image of the project, e.g. "assets/crosshair.png".`);
	});
	// Only the description is saved: no object of the scene uses the texture itself.
	const texture = configureImportedTexture(new Texture(path, scene));
	// Set before serialize(), so that the saved record carries this ID.
	texture.uniqueId = UniqueNumber.Get();
	const record = texture.serialize();
	texture.dispose();
	return record;
}

type Convert = (value: unknown, configuration: PlainRecord, scene: Scene) => unknown;

/**
 * Null clears a property of these types. For the others it goes to the converter: a number refuses
 * it, a string becomes "null".
 */
const isClearable = (type: string) => type === "entity" || type === "asset" || type === "texture";

/** Type of a property → converts an agent's value to the saved one. */
const conversions: Readonly<Record<string, Convert>> = {
	number: getNumber,
	// Whatever isn't true or "true" counts as false, even "yes".
	boolean: (value) => value === true || value === "true",
	string: String,
	vector2: (value) => toNumberArray("vector2", value, "xy"),
	vector3: (value) => toNumberArray("vector3", value, "xyz"),
	color3: (value) => toColorArray("color3", value, "rgb"),
	color4: (value) => toColorArray("color4", value, "rgba"),
	keymap: getKeyMapValue,
	entity: (value, { entityType }, scene) => getEntityValue(scene, entityType, value),
	asset: (value, { assetType }) => getAssetValue(assetType, value),
	texture: (value, _, scene) => getTextureValue(scene, value),
};

export async function getScriptPropertyValue(scene: Scene, { configuration }: ScriptProperty, value: unknown): Promise<unknown> {
	const { type } = configuration;
	// Own keys only: a type named "toString" would otherwise find a method inherited from Object.
	if (!Object.hasOwn(conversions, type)) {
		throw new Error(`Unsupported property type "${type}".`);
	}
	// Some agents can only pass it as text.
	return (value === null || value === "null") && isClearable(type) ? null : conversions[type]!(value, configuration, scene);
}

function findProperty(properties: readonly ScriptProperty[], path: unknown, key: unknown): ScriptProperty {
	// Keys of all properties are tried before labels, so a label can't hide another property's
	// key. An empty label never matches.
	const property = properties.find(({ propertyKey }) => propertyKey === key) ?? properties.find(({ label }) => label && label === key);
	if (!property) {
		const list = properties.map(({ propertyKey, configuration }) => `${propertyKey} (${configuration.type})`).join(", ");
		const available = list || "none (decorate properties with @visibleAs*)";
		throw new Error(`Script "${path}" has no property "${key}" shown in the inspector. Available: ${available}.`);
	}
	return property;
}

export const scriptValuesHandlers: HandlersOf<typeof scriptValuesTools> = {
	async set_script_exported_value(scene, { nodeId, nodeName, path, key, value }, { editor }) {
		const node = resolveEditableNode(scene, nodeId, nodeName);
		const scriptKey = getScriptKey(await resolveScriptPath(path));
		const script = findAttachment(node, scriptKey);
		if (!script) {
			throw new Error(`Script "${path}" is not attached to node "${node.name}".`);
		}
		const properties = await findAttachedProperties(script);
		// The node may have been removed while the properties were read; the same check follows
		// the conversion, which also waits.
		checkIsThere(node);
		const property = findProperty(properties, path, key);
		const converted = await getScriptPropertyValue(scene, property, value);
		checkIsThere(node);
		new SavedValue(script, property).value = converted;
		showChanged(editor, node);
		// Described after the assignment, so the answer shows the new value.
		const description = { path: `${sourceFolder}/${scriptKey}`, properties: getScriptProperties(script, properties) };
		return { ...toNodeSummary(node), script: description };
	},
};
