import {
	type AbstractMesh,
	type AnimationGroup,
	ClusteredLightContainer,
	Color3,
	Color4,
	Node,
	type PlainRecord,
	type Scene,
	Texture,
	Vector2,
	Vector3,
} from "korvale";
import { listAnimationGroupsNamed } from "../animation/find-group.ts";
import { findSceneLink, getHolder } from "../scene-links.ts";
import { getPlacedSound } from "../sounds.ts";
import { getScriptAsset } from "./script-assets.ts";
import type { VisibleInInspectorConfiguration } from "./visible-in-inspector.ts";

/** What the inspector has saved for a property of a script. */
export interface ScriptAttachmentValue {
	type: string;
	description?: string;
	value: unknown;
}

export interface ScriptContext {
	scene: Scene;
	/** The object to which the script is attached. */
	object: object;
	rootUrl: string;
	/** How the script's class describes the property. */
	configuration: VisibleInInspectorConfiguration;
}

type MakeLive = (value: never, context: ScriptContext) => unknown;

/** Nodes and particle systems are found by their id, sounds by that of their node, animation groups by their name. */
function findEntity(value: string, { scene, object, configuration }: ScriptContext): unknown {
	if (configuration.type === "entity" && configuration.entityType === "sound") {
		const node = scene.getNodeById(value);
		return node && getPlacedSound(node);
	}
	const heldLights = scene.lights.flatMap((light) => (light instanceof ClusteredLightContainer ? light.lights : []));
	return (
		scene.getNodeById(value) ??
		heldLights.find(({ id }) => id === value) ??
		scene.particleSystems.find(({ id }) => id === value) ??
		findGroupFor(object, value, scene)
	);
}

function findGroupFor(object: object, wanted: string, scene: Scene): AnimationGroup | null {
	const groups = findSceneLink(object)
		? scene.animationGroups.filter(({ name }) => name === wanted)
		: listAnimationGroupsNamed(scene, wanted);
	return (groups.length > 1 && findNearestGroup(object, groups)) || (groups[0] ?? null);
}

/**
 * Each copy of a character has animation groups with the same names. This finds the one that animates something near the script's
 * object.
 */
export function findNearestGroup(object: object, groups: readonly AnimationGroup[]): AnimationGroup | null {
	for (let tree = object instanceof Node ? object : getHolder(object); tree; tree = tree.parent) {
		const movable = listMovable(tree);
		const near = groups.find(({ targetedAnimations }) => targetedAnimations.some(({ target }) => movable.has(target)));
		if (near) {
			return near;
		}
	}
	return null;
}

/** A node with everything below it, including bones and morph targets. */
function listMovable(tree: Node): Set<object> {
	const movable = new Set<object>();
	for (const node of [tree, ...tree.getDescendants()]) {
		movable.add(node);
		const { skeleton, morphTargetManager: shapes } = node as Partial<AbstractMesh>; // only meshes have these
		for (const bone of skeleton?.bones ?? []) {
			movable.add(bone);
		}
		for (let index = 0; index < (shapes?.numTargets ?? 0); index++) {
			movable.add(shapes!.getTarget(index));
		}
	}
	return movable;
}

const makers: Record<string, MakeLive> = {
	vector2: (value: number[]) => Vector2.FromArray(value),
	vector3: (value: number[]) => Vector3.FromArray(value),
	color3: (value: number[]) => Color3.FromArray(value),
	color4: (value: number[]) => Color4.FromArray(value),
	entity: findEntity,
	texture: (value: PlainRecord, { scene, rootUrl }) => Texture.Parse(value, scene, rootUrl),
	asset: (value: string, { scene, object }) => getScriptAsset(scene, value, object),
};

type Configuration = VisibleInInspectorConfiguration;

/** The value of a property that has none, neither saved nor in the script. Null for objects and files, which have no default. */
function getUsualValue(configuration: Configuration): unknown {
	const { min, max } = configuration as { min?: number; max?: number }; // only some types have these
	const limit = min ?? max ?? 0;
	const usual: Record<Configuration["type"], unknown> = {
		boolean: false,
		number: limit,
		string: "",
		vector2: [limit, limit],
		vector3: [limit, limit, limit],
		color3: [1, 1, 1],
		color4: [1, 1, 1, 1],
		keymap: 0,
		entity: null,
		texture: null,
		asset: null,
	};
	return usual[configuration.type] ?? null;
}

const getForm = (value: unknown) => (Array.isArray(value) ? "list" : typeof value);

/** The value may have been saved when the property had another type. */
function isSavedFor(configuration: Configuration, value: unknown): boolean {
	const forms: Partial<Record<Configuration["type"], string>> = { entity: "string", asset: "string", texture: "object" };
	return value != null && getForm(value) === (forms[configuration.type] ?? getForm(getUsualValue(configuration)));
}

/**
 * The value with which a property starts, as it is saved: what a user has set, or else what the script itself gives it (`own`), or
 * else the usual one of its type. For lists, each component separately. NaN if the script's own value can't be saved, or isn't known.
 */
export function chooseScriptValue(configuration: Configuration, saved: unknown, own: unknown): unknown {
	const set = isSavedFor(configuration, saved) ? saved : undefined;
	const usual = getUsualValue(configuration);
	if (usual === null) {
		return set ?? null;
	}
	const data = (own as { asArray?(): unknown } | null | undefined)?.asArray?.() ?? own;
	if (Array.isArray(usual)) {
		const start = getForm(data) === "list" ? (data as unknown[]) : data == null ? usual : usual.map(() => Number.NaN);
		return usual.map((component, index) => (set as unknown[] | undefined)?.[index] ?? start[index] ?? component);
	}
	const unknown = typeof usual === "number" ? Number.NaN : usual;
	return set ?? (data == null ? usual : typeof data === typeof usual ? data : unknown);
}

/** Type → converts a saved value to the one for a running script. Types without a converter use the saved value. */
export function makeScriptValue(value: unknown, context: ScriptContext): unknown {
	const { type } = context.configuration;
	return value !== null && Object.hasOwn(makers, type) ? makers[type]!(value as never, context) : value; // saved for this type
}

/** Gives a property its value. If no user has set one, the script's own stays, as far as there is one. */
export function startScriptValue(instance: Record<string, unknown>, name: string, saved: unknown, context: ScriptContext): void {
	const { configuration } = context;
	const own = instance[name];
	const isData = Array.isArray(own) && Array.isArray(getUsualValue(configuration));
	if (own == null || isData || isSavedFor(configuration, saved)) {
		// Some properties can only be read.
		Reflect.set(instance, name, makeScriptValue(chooseScriptValue(configuration, saved, own), context));
	}
}
