import type { Color3, Color4, Vector2, Vector3 } from "korvale";
import type { ScriptProperty } from "../../../../tools/scripts/read-properties.ts";
import { alignScriptValues, readScriptValue, type ScriptAttachment, scriptValues } from "./tools.ts";

interface EditedScript {
	/** The script's properties, as far as they are known. */
	properties: readonly ScriptProperty[];
	/** The values before the first edit. */
	before: ScriptAttachment["values"];
}

const edited = new WeakMap<ScriptAttachment, EditedScript>();

/** The value of a script's property for fields. This object stays the same when the records around it are replaced. */
export class SavedValue {
	/** `properties`: all that the script shows. */
	constructor(
		private readonly _script: ScriptAttachment,
		readonly property: ScriptProperty,
		properties: readonly ScriptProperty[],
	) {
		edited.set(_script, { before: _script[scriptValues], ...edited.get(_script), properties });
	}

	get value(): unknown {
		return readScriptValue(this._script, this.property);
	}

	/** Also updates the script's other values to its present properties. If every edit is undone, all values are as before. */
	set value(value: unknown) {
		const { _script: script } = this;
		const { propertyKey, configuration } = this.property;
		const { properties, before } = edited.get(script)!; // set by the constructor
		const values = alignScriptValues(script[scriptValues], properties);
		values[propertyKey] = { ...(values[propertyKey] ?? { type: configuration.type }), value };
		if (JSON.stringify(values) !== JSON.stringify(alignScriptValues(before, properties))) {
			script[scriptValues] = values;
		} else if (before) {
			script[scriptValues] = before;
		} else {
			delete script[scriptValues];
		}
	}
}

/** A vector or colour that writes its components directly into the saved list. */
export function openComponents<T extends Vector2 | Vector3 | Color3 | Color4>(
	saved: SavedValue,
	target: T,
	names: readonly (keyof T)[],
): T {
	const read = () => (Array.isArray(saved.value) ? saved.value : []);
	for (const [index, name] of names.entries()) {
		Object.defineProperty(target, name, {
			enumerable: true,
			get: () => read()[index] ?? 0,
			set(component: number) {
				saved.value = names.map((_, other) => (other === index ? component : (read()[other] ?? 0)));
			},
		});
	}
	return target;
}
