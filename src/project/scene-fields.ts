/*
 * Maps a scene's serialized fields to a settings record and back. Both directions find a field's
 * section through the same prefix table, so a changed pattern moves the field for reading and
 * writing alike.
 */
import { ParseFields, type PlainRecord, Scene, SerializeFields } from "korvale";
import { reasonOf } from "../tools/reason.ts";

// config.json holds the fields of the scene itself, which `Scene.serializedFields` lists, some of them in sections.

const sections: [name: string, fields: RegExp][] = [
	["environment", /^(environment|ibl)/],
	["fog", /^fog/],
];

const findSection = (field: string) => sections.find(([, fields]) => fields.test(field))?.[0];

export function serializeSceneFields(scene: Scene): PlainRecord {
	const settings: PlainRecord = {};
	for (const [name, value] of Object.entries(SerializeFields(scene))) {
		const section = findSection(name);
		// `fogDensity` goes to `settings.fog.fogDensity`, under its full name. The section is
		// created before the null check, so it exists, perhaps empty, even if its values are all
		// null.
		const record = section ? (settings[section] ??= {}) : settings;
		if (value !== null) {
			record[name] = name === "environmentTexture" ? { ...value, url: value.name } : value;
		}
	}
	return settings;
}

/** The scene keeps its values for missing settings. */
export function applySceneFields(scene: Scene, settings: PlainRecord, rootUrl: string, fail: (error: unknown) => void): void {
	for (const name of Object.keys(Scene.serializedFields)) {
		const section = findSection(name);
		const value = (section ? settings[section] : settings)?.[name];
		try {
			// One field per call: a value that throws is reported by name, and the remaining
			// fields are still applied.
			ParseFields(scene, { [name]: value ?? undefined }, scene, rootUrl);
		} catch (error) {
			fail(new Error(`${name}: ${reasonOf(error)}`));
		}
	}
}
