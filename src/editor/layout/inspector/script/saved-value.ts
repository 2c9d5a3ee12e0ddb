import type { Color3, Color4, Vector2, Vector3 } from "korvale";
import type { ScriptProperty } from "../../../../tools/scripts/read-properties.ts";
import { readScriptValue, type ScriptAttachment } from "./tools.ts";

/** The values of each script before the first edit. */
const first = new WeakMap<ScriptAttachment, ScriptAttachment["values"]>();

/** The value of a script's property for fields. This object stays the same when the records around it are replaced. */
export class SavedValue {
	constructor(
		private readonly _script: ScriptAttachment,
		readonly property: ScriptProperty,
	) {
		if (!first.has(_script)) {
			first.set(_script, _script.values);
		}
	}

	get value(): unknown {
		return readScriptValue(this._script, this.property);
	}

	/** Leaves all other values as they are, since a property that is missing may come back. If every edit is undone, this one is as before. */
	set value(value: unknown) {
		const { _script: script, property } = this;
		const { propertyKey, configuration } = property;
		const { type, description } = configuration;
		const before = first.get(script);
		const isAsBefore = JSON.stringify(value) === JSON.stringify(readScriptValue({ ...script, values: before }, property));
		const { [propertyKey]: _, ...others } = script.values ?? {};
		const record = isAsBefore ? before?.[propertyKey] : { type, ...(description !== undefined && { description }), value };
		if (record) {
			script.values = { ...script.values, [propertyKey]: record };
		} else if (before || Object.keys(others).length > 0) {
			script.values = others;
		} else {
			delete script.values;
		}
	}
}

/** A vector or colour that writes its components directly into the saved list. */
export function openComponents<T extends Vector2 | Vector3 | Color3 | Color4>(
	saved: SavedValue,
	target: T,
	names: readonly (keyof T)[],
): T {
	const read = () => saved.value as number[]; // chosen for this type
	for (const [index, name] of names.entries()) {
		Object.defineProperty(target, name, {
			enumerable: true,
			get: () => read()[index],
			set(component: number) {
				saved.value = read().map((known, other) => (other === index ? component : known));
			},
		});
	}
	return target;
}
