// Decorators that show a property of a script in the editor's inspector:
//
//     export default class Door {
//         @visibleAsNumber("Speed", { min: 0, max: 10 })
//         private speed = 2;
//     }
//
// The editor reads them from the static list `_VisibleInInspector` of the default export.

interface Common {
	/** Shown as a tooltip of the label. */
	description?: string;
	/** Heading above the property. */
	group?: string;
}

/** The limits of a number. A vector only uses them for its initial value, if the script sets none. */
interface Limits {
	min?: number;
	max?: number;
}

export type VisibleInInspectorConfiguration = Common &
	(
		| { type: "boolean" }
		| { type: "keymap" }
		| ({ type: "number"; step?: number } & Limits)
		| { type: "string"; multiline?: boolean }
		| ({
				type: "vector2" | "vector3";
				/** The property is in radians, but the inspector shows degrees. */
				asDegrees?: boolean;
		  } & Limits)
		| {
				type: "color3" | "color4";
				/** Allows channels below 0 and above 1. */
				noClamp?: boolean;
				noColorPicker?: boolean;
		  }
		| { type: "entity"; entityType: EntityType }
		| {
				type: "texture";
				/** Also accepts panoramas and cube textures. */
				acceptCubes?: boolean;
		  }
		| {
				type: "asset";
				assetType: AssetType;
				/** Only accepts materials of this class, such as "PBRMaterial". */
				typeRestriction?: string;
		  }
	);

export type EntityType = "node" | "particleSystem" | "sound" | "animationGroup";
export type AssetType = "json" | "material" | "gui" | "scene" | "nodeParticleSystemSet" | "navmesh" | "cinematic" | "ragdoll";

export interface VisibleInInspectorEntry {
	propertyKey: string;
	label?: string;
	configuration: VisibleInInspectorConfiguration;
}

const listName = "_VisibleInInspector";

/** Without it, some compilers give standard decorators nowhere to write. */
const metadataName: symbol = ((Symbol as { metadata?: symbol }).metadata ??= Symbol.for("Symbol.metadata"));

/** Compilers call a decorator either with the class's prototype and the property's name, or with a context object. */
type PropertyDecorator = (target: unknown, context: unknown) => void;

/** Subclasses also show the properties of their base classes, without changing the lists of those. */
function getOwnList(holder: Record<string, VisibleInInspectorEntry[] | undefined>): VisibleInInspectorEntry[] {
	if (!Object.hasOwn(holder, listName)) {
		Object.defineProperty(holder, listName, { value: [...(holder[listName] ?? [])], enumerable: true, configurable: true });
	}
	return holder[listName]!; // created above
}

/** "@visibleAsNumber speed" would pass the property itself to this function, and have no effect. */
function checkCall(first: unknown, second: unknown): void {
	if ((first !== undefined && typeof first !== "string") || (second as { kind?: unknown } | undefined)?.kind === "field") {
		throw new TypeError('Decorators of properties are written with brackets: "@visibleAsNumber()" instead of "@visibleAsNumber".');
	}
}

function makeDecorator(label: string | undefined, configuration: VisibleInInspectorConfiguration): PropertyDecorator {
	return (target, context) => {
		const isDescribed = typeof context === "object" && context !== null;
		const propertyKey = String(isDescribed ? (context as { name: unknown }).name : context);
		// Standard decorators don't receive the class, but `metadata`, which later becomes a property of the class.
		const holder = isDescribed ? (context as { metadata?: object }).metadata : (target as object | null)?.constructor;
		if (holder) {
			const list = getOwnList(holder as never);
			const entry = { propertyKey, ...(label === undefined ? {} : { label }), configuration };
			const inherited = list.findIndex((other) => other.propertyKey === propertyKey);
			list.splice(inherited < 0 ? list.length : inherited, 1, entry);
		}
	};
}

/** Some types share their options, so this finds them in each part of the union. */
type OptionsAmong<C, T> = C extends { type: infer Types } ? (T extends Types ? Omit<C, "type"> : never) : never;
type Options<T extends VisibleInInspectorConfiguration["type"]> = OptionsAmong<VisibleInInspectorConfiguration, T>;

const decorate =
	<T extends VisibleInInspectorConfiguration["type"]>(type: T) =>
	(label?: string, options?: Options<T>): PropertyDecorator => {
		checkCall(label, options);
		return makeDecorator(label, { type, ...options } as unknown as VisibleInInspectorConfiguration); // the same parts as in the union
	};

// Without a label, the name of the property is shown.

export const visibleAsBoolean = decorate("boolean");
export const visibleAsNumber = decorate("number");
export const visibleAsString = decorate("string");
export const visibleAsVector2 = decorate("vector2");
export const visibleAsVector3 = decorate("vector3");
export const visibleAsColor3 = decorate("color3");
export const visibleAsColor4 = decorate("color4");
/** A key of the keyboard. The property contains its number, such as 87 for W and 32 for Space: compare it with `event.keyCode`. */
export const visibleAsKeyMap = decorate("keymap");
/** The property contains its own `Texture`, or null. */
export const visibleAsTexture = decorate("texture");

/** An object of the scene. For "sound", the property contains the engine's `Sound`, ready to be played. */
export const visibleAsEntity = (entityType: EntityType, label?: string, options?: Common): PropertyDecorator =>
	makeDecorator(label, { type: "entity", entityType, ...options });

/**
 * A file of the project, loaded before the script starts; null if none is selected. The property contains the content of the file
 * ("json", "ragdoll"), a ready object ("material", "gui", "navmesh", "cinematic", "nodeParticleSystemSet"), or the name to pass to `loadScene` ("scene").
 */
export const visibleAsAsset = (assetType: AssetType, label?: string, options?: Common & { typeRestriction?: string }): PropertyDecorator =>
	makeDecorator(label, { type: "asset", assetType, ...options });

/** The list of a class, however its decorators were compiled; null when it has none. */
export function getVisibleInInspector(type: unknown): VisibleInInspectorEntry[] | null {
	const holder = type as Record<string | symbol, unknown> | null | undefined;
	const list = holder?.[listName] ?? (holder?.[metadataName] as Record<string, unknown> | undefined)?.[listName];
	return Array.isArray(list) ? list : null;
}
