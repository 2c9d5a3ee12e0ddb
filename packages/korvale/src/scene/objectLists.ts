// All kinds of objects that a scene can contain, with a row for each list. To add one, write the class, register it by
// `RegisterClass`, and add its row here. Scene, asset container, loader and serializer iterate over these rows. A row "Sprite"
// also adds `addSprite` and `removeSprite` to the scene, for constructor and `dispose`, and the look-ups `getSpriteById`,
// `…ByName` and `…ByUniqueId`.

import type { AnimationGroup } from "../animations/index.ts";
import type { Camera } from "../cameras/index.ts";
import type { Layer } from "../layers/index.ts";
import type { Light } from "../lights/index.ts";
import type { Material, MultiMaterial } from "../materials/index.ts";
import type { AbstractMesh, Geometry, MorphTargetManager, Skeleton } from "../meshes/index.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import type { BaseParticleSystem } from "../particles/index.ts";
import type { SpriteManager } from "../sprites/index.ts";
import type { BaseTexture } from "../textures/index.ts";
import type { TransformNode } from "./transformNode.ts";

/** What a scene requires of the objects in all lists. Objects that can't be saved have no `serialize`. */
export interface ListedObject {
	name: string;
	id?: string;
	uniqueId: number;
	metadata?: PlainRecord | null;
	doNotSerialize?: boolean;
	getClassName(): string;
	serialize?(): PlainRecord;
	dispose(): void;
}

export interface ListRow<T = unknown, Name extends string = string> {
	/** Used for the names of the scene's functions. Its class parses records without a class name. */
	object: Name;
	/** Further lists in which look-ups for this one search. */
	alsoIn?: string;
	/** Belongs to the scene as a whole: ignored when single objects are imported, and read after the scene's own values. */
	isOfScene?: true;
	/** Saved in the records of the objects that use it. */
	isPartOfOthers?: true;
	/** Only for the compiler: the type of the list's elements. */
	readonly holds?: T;
}

/** In two steps, so that the type is given explicitly and the name is inferred. */
const list =
	<T>() =>
	<Name extends string>(object: Name, more: Omit<ListRow<T, Name>, "object" | "holds"> = {}): ListRow<T, Name> => ({ object, ...more });

/** In the order of reading: objects come after those to which they refer. They are disposed in reverse order. */
const rows = {
	textures: list<BaseTexture>()("Texture", { isPartOfOthers: true }),
	geometries: list<Geometry>()("Geometry"),
	materials: list<Material>()("Material", { alsoIn: "multiMaterials" }),
	multiMaterials: list<MultiMaterial>()("MultiMaterial"),
	transformNodes: list<TransformNode>()("TransformNode"),
	cameras: list<Camera>()("Camera"),
	skeletons: list<Skeleton>()("Skeleton"),
	morphTargetManagers: list<MorphTargetManager>()("MorphTargetManager"),
	meshes: list<AbstractMesh>()("Mesh"),
	lights: list<Light>()("Light"),
	particleSystems: list<BaseParticleSystem>()("ParticleSystem"),
	animationGroups: list<AnimationGroup>()("AnimationGroup"),
	spriteManagers: list<SpriteManager>()("SpriteManager"),
	soundTracks: list<ListedObject>()("SoundTrack", { isOfScene: true }),
	layers: list<Layer>()("Layer", { isOfScene: true }),
	effectLayers: list<ListedObject>()("EffectLayer", { isOfScene: true }),
	postProcesses: list<ListedObject>()("PostProcess", { isOfScene: true }),
};

type Rows = typeof rows;
export type ListName = keyof Rows;
export type ObjectOf<K extends ListName> = NonNullable<Rows[K]["holds"]>;

export const listRows: { readonly [K in ListName]: ListRow<ObjectOf<K>, Rows[K]["object"]> } = rows;
export const listNames = Object.keys(rows) as ListName[]; // the keys of a constant

type Lists = { [K in ListName]: ObjectOf<K>[] };
type LookUps = {
	[K in ListName as `get${Rows[K]["object"]}ById` | `get${Rows[K]["object"]}ByName`]: (text: string) => ObjectOf<K> | null;
} & {
	[K in ListName as `get${Rows[K]["object"]}ByUniqueId`]: (uniqueId: number) => ObjectOf<K> | null;
};

type Key = "id" | "name" | "uniqueId";

/** Adds functions to a class that the compiler knows from the rows. Like normal methods, they are not enumerable. */
export function defineMethods(prototype: object, methods: Record<string, (...values: never[]) => unknown>): void {
	for (const [name, value] of Object.entries(methods)) {
		Object.defineProperty(prototype, name, { value, writable: true, configurable: true });
	}
}

class ListsWithLookUps {
	constructor() {
		for (const name of listNames) {
			(this as unknown as Lists)[name] = [];
		}
	}

	/** The lists in which a look-up searches, in this order. */
	get _searched(): readonly ObjectLists[] {
		return [this as unknown as ObjectLists]; // the rows define its fields and functions
	}

	/** The first match in the order of the lists. */
	protected _find<T>(names: readonly ListName[], key: Key, value: unknown): T | null {
		for (const lists of this._searched) {
			for (const name of names) {
				const found = (lists[name] as { [K in Key]?: unknown }[]).find((object) => object[key] === value);
				if (found) {
					return found as T; // the caller passes lists that contain T
				}
			}
		}
		return null;
	}
}

for (const name of listNames) {
	const { object, alsoIn }: ListRow = listRows[name];
	const names = alsoIn ? [name, alsoIn as ListName] : [name];
	const lookUp = (key: Key) =>
		function (this: ListsWithLookUps, value: unknown) {
			return this["_find"](names, key, value);
		};
	defineMethods(ListsWithLookUps.prototype, {
		[`get${object}ById`]: lookUp("id"),
		[`get${object}ByName`]: lookUp("name"),
		[`get${object}ByUniqueId`]: lookUp("uniqueId"),
	});
}

/** The lists that scenes and asset containers have, with their look-ups. */
export type ObjectLists = ListsWithLookUps & Lists & LookUps;
export const ObjectLists = ListsWithLookUps as new () => ObjectLists;
