import { Color3, Color4, Vector2, Vector3 } from "korvale";
import { listShown } from "../../../../tools/scene/contents.ts";
import { getObjectPath } from "../../../../tools/scene/object-path.ts";
import type { ScriptProperty } from "../../../../tools/scripts/read-properties.ts";
import { noteOtherEdit } from "../../../../tools/undoredo.ts";
import { EditorInspectorKeyField } from "../../../fields/key.tsx";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { openComponents, SavedValue } from "./saved-value.ts";
import { ScriptTextureField } from "./texture-field.tsx";
import type { ScriptAttachment } from "./tools.ts";

type Configuration = ScriptProperty["configuration"];
/**
 * Narrows the configuration to one type, so that an entry of `editors` can read the options that
 * belong to it, such as `min` or `multiline`.
 */
type ConfigurationOf<T extends Configuration["type"]> = Configuration & { type: T };

interface Common {
	label: string;
	tooltip?: string | undefined;
}

/** Rows that edit `value`, or an object that represents it. */
type MakeRow<T extends Configuration["type"]> = (common: Common, configuration: ConfigurationOf<T>, saved: SavedValue) => Row<SavedValue>;

const openVector = (common: Common, { asDegrees }: { asDegrees?: boolean }, value: Vector2 | Vector3): Row<SavedValue> => {
	// The row needs an object with a property to edit. Nothing is saved from the holder itself:
	// the components of `value` have setters that write to the script's record.
	const holder = { value };
	return on(() => holder, [{ kind: "vector", ...common, property: "value", asDegrees }]);
};

type ColorOptions = { noClamp?: boolean; noColorPicker?: boolean };

const openColor = (common: Common, { noClamp, noColorPicker }: ColorOptions, value: Color3 | Color4): Row<SavedValue> => {
	const holder = { value };
	return on(() => holder, [{ kind: "color", ...common, property: "value", noClamp, noColorPicker }]);
};

/** Saved values must not contain objects. Those of linked scenes have other ids at each load. */
const byPath = { show: (path: string | null) => path, store: (entity: { id: string } | null) => entity && getObjectPath(entity) };

/** The field for each type of property. Properties of unknown types have none, and keep their values. */
const editors: { [T in Configuration["type"]]: MakeRow<T> } = {
	boolean: (common) => ({ kind: "switch", ...common, property: "value" }),
	number: (common, { min, max, step }) => ({ kind: "number", ...common, property: "value", min, max, step }),
	string: (common, { multiline }) => ({ kind: "text", ...common, property: "value", multiline }),
	vector2: (common, configuration, saved) => openVector(common, configuration, openComponents(saved, new Vector2(), ["x", "y"])),
	// With [1, 2, 3] saved, setting `y` to 5 assigns the whole list [1, 5, 3] to `saved.value`.
	// The names must therefore stand in the order of the saved list.
	vector3: (common, configuration, saved) => openVector(common, configuration, openComponents(saved, new Vector3(), ["x", "y", "z"])),
	color3: (common, configuration, saved) => openColor(common, configuration, openComponents(saved, new Color3(), ["r", "g", "b"])),
	color4: (common, configuration, saved) => openColor(common, configuration, openComponents(saved, new Color4(), ["r", "g", "b", "a"])),
	keymap: ({ label }) => ({
		kind: "component",
		component: ({ object, editor }) => (
			<EditorInspectorKeyField
				label={label}
				value={object.value ? String(object.value) : ""}
				onChange={(code) => {
					// The assignment runs the setter of `SavedValue`, which updates the script's
					// record. The edit is then noted for the object in the inspector, not for the
					// `SavedValue`.
					object.value = code;
					noteOtherEdit({ isShown: true, object: editor.layout.inspector.state.editedObject });
				}}
			/>
		),
	}),
	// An animation group is saved by its name, so two groups called "Walk" appear as one item.
	// Other entities are chosen in an entity field and saved by their path.
	entity: (common, { entityType }) =>
		entityType === "animationGroup"
			? {
					kind: "list",
					...common,
					property: "value",
					// Among groups of the same name, the scene's own has priority.
					items: (_, { layout }) =>
						[...new Set(listShown(layout.preview.scene!, "animationGroups").map(({ name }) => name))].map((name) => ({
							text: name,
							value: name,
						})),
					search: true, // only such lists offer "None"
					hasNullSearchValue: true,
				}
			: {
					kind: "entity",
					...common,
					property: "value",
					// A function, so that the scene is looked up when the field asks for it and
					// not when the rows are made.
					scene: (_, { layout }) => layout.preview.scene!,
					type: entityType,
					convert: byPath,
				},
	// The component gets the `SavedValue` itself, since it has to turn textures into records and
	// back. Without `acceptCubes`, cube textures aren't accepted.
	texture: ({ label }, { acceptCubes }) => ({
		kind: "component",
		component: ({ object, editor }) => (
			<ScriptTextureField saved={object} label={label} acceptCubeTexture={acceptCubes ?? false} scene={editor.layout.preview.scene!} />
		),
	}),
	asset: (common, { assetType, typeRestriction }) => ({ kind: "asset", ...common, property: "value", assetType, typeRestriction }),
};

/** A field for each visible property of a script, below the script's own headings. */
export function makePropertyRows(script: ScriptAttachment, properties: readonly ScriptProperty[]): Row<ScriptAttachment>[] {
	// A map keeps the order of insertion, so blocks appear in the order in which their first
	// properties do.
	const groups = new Map<string, Row<ScriptAttachment>[]>();
	for (const property of properties) {
		const { propertyKey, label, configuration } = property;
		// Checks own keys only, so that a type named like an inherited member, such as "toString",
		// isn't taken for a known one. A property that is skipped here keeps its record, as
		// nothing writes to it.
		if (Object.hasOwn(editors, configuration.type)) {
			const saved = new SavedValue(script, property);
			const make = editors[configuration.type] as MakeRow<Configuration["type"]>; // for just this type
			const row = make({ label: label ?? propertyKey, tooltip: configuration.description }, configuration, saved);
			const title = configuration.group ?? "default";
			groups.set(title, [...(groups.get(title) ?? []), on(() => saved, [row])]);
		}
	}
	// Rows without a heading take the place of the first of them. For `a` without a group, `b` in
	// "Motion" and `c` without a group, the result is `a`, `c`, then the block "Motion" with `b`.
	// A group that is itself called "default" gets no heading either.
	return [...groups].flatMap(([title, rows]) => (title === "default" ? rows : [{ kind: "block", title, rows }]));
}
