import type { Color3, Color4, Vector2, Vector3 } from "korvale";
import type { ScriptProperty } from "../../../../tools/script-worker.ts";
import { type ScriptAttachment, scriptValues } from "./tools.ts";

/** The value of a script's property, as fields edit it. It lasts while the records around it are made anew. */
export class SavedValue {
	constructor(
		private readonly _script: ScriptAttachment,
		readonly property: ScriptProperty,
	) {}

	get value(): unknown {
		return this._script[scriptValues]?.[this.property.propertyKey]?.value ?? null;
	}

	set value(value: unknown) {
		const { propertyKey, configuration } = this.property;
		this._script[scriptValues] ??= {};
		const values = this._script[scriptValues];
		values[propertyKey] = { ...(values[propertyKey] ?? { type: configuration.type }), value };
	}
}

/** A vector or colour whose components are those of the saved list: whatever is written into one is saved at once. */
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
