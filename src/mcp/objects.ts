import { Color3, Color4, type Material, type Node, type PlainRecord, Quaternion, type Scene, Vector2, Vector3, Vector4 } from "korvale";
import { isAbstractMesh } from "../tools/guards/nodes.ts";
import { isLinked } from "../tools/node/linked.ts";

/** The node that the arguments mean: by its id, else by its name. */
export function resolveNode(scene: Scene, nodeId?: unknown, nodeName?: unknown): Node {
	return resolve(
		"Node",
		nodeId,
		nodeName,
		(id) => scene.getNodeById(id),
		(name) => scene.getNodeByName(name),
	);
}

/** For tools that change the node, or build on it. What a linked scene has brought is read anew at the next opening. */
export function resolveOwnNode(scene: Scene, nodeId?: unknown, nodeName?: unknown): Node {
	return refuseLinked(resolveNode(scene, nodeId, nodeName));
}

export function refuseLinked<T extends Node>(node: T): T {
	if (isLinked(node)) {
		throw new Error(`"${node.name}" belongs to a linked scene and cannot be edited here.`);
	}
	return node;
}

export function resolveMaterial(scene: Scene, materialId?: unknown, materialName?: unknown): Material {
	return resolve(
		"Material",
		materialId,
		materialName,
		(id) => scene.getMaterialById(id),
		(name) => scene.getMaterialByName(name),
	);
}

/** Finds an object of any kind in the way in which agents name them. */
export function resolve<T>(
	kind: string,
	id: unknown,
	name: unknown,
	findById: (id: string) => T | null | undefined,
	findByName: (name: string) => T | null | undefined,
): T {
	const found = (typeof id === "string" && id && findById(id)) || (typeof name === "string" && name && findByName(name));
	if (!found) {
		throw new Error(`${kind} not found: ${id || name}`);
	}
	return found;
}

/** Nothing when the arguments name no parent. */
export const resolveOptionalParent = (scene: Scene, { parentId, parentName }: PlainRecord): Node | null =>
	parentId || parentName ? resolveOwnNode(scene, parentId, parentName) : null;

/** What a table has under the name that an agent gives, and nothing that every object has, such as "constructor". */
export const findNamed = <T>(table: Readonly<Record<string, T>>, name: unknown): T | undefined =>
	typeof name === "string" && Object.hasOwn(table, name) ? table[name] : undefined;

/** Gives a new object what an agent wants of it. Where that is impossible, nothing half-made stays in the scene. */
export function complete<T extends Node>(node: T, apply: (node: T) => void): T {
	try {
		apply(node);
		return node;
	} catch (error) {
		node.dispose();
		throw error;
	}
}

/** What most tools answer. */
export function toNodeSummary(node: Node): PlainRecord {
	const { position, rotation, scaling, direction } = node as PlainRecord; // some kinds have some of them
	const summary: PlainRecord = {
		id: node.id,
		name: node.name,
		className: node.getClassName(),
		isEnabled: node.isEnabled(false),
		parentId: node.parent?.id ?? null,
	};
	for (const [name, value] of Object.entries({ position, rotation, scaling, direction })) {
		if (value) {
			summary[name] = value.asArray();
		}
	}
	return isAbstractMesh(node) ? { ...summary, isVisible: node.isVisible, materialId: node.material?.id ?? null } : summary;
}

export function toColor3(value: unknown): Color3 {
	if (value instanceof Color3) {
		return value;
	}
	const [r, g, b] = toNumbers(value, "Color3");
	return new Color3(r ?? 0, g ?? 0, b ?? 0);
}

export function toVector3(value: unknown): Vector3 {
	if (value instanceof Vector3) {
		return value;
	}
	const [x, y, z] = toNumbers(value, "Vector3");
	return new Vector3(x ?? 0, y ?? 0, z ?? 0);
}

function toNumbers(value: unknown, type: string): (number | null | undefined)[] {
	if (!Array.isArray(value) || value.some((item) => item !== null && !Number.isFinite(item))) {
		throw new Error(`Cannot coerce value to ${type}: ${JSON.stringify(value)}`);
	}
	return value;
}

/** Engine type → what makes it of a list, missing elements included. */
const listTypes: [type: abstract new (...values: never[]) => object, make: (...values: number[]) => object][] = [
	[Color3, (r = 0, g = 0, b = 0) => new Color3(r, g, b)],
	[Color4, (r = 0, g = 0, b = 0, a = 1) => new Color4(r, g, b, a)],
	[Vector2, (x = 0, y = 0) => new Vector2(x, y)],
	[Vector3, (x = 0, y = 0, z = 0) => new Vector3(x, y, z)],
	[Vector4, (x = 0, y = 0, z = 0, w = 0) => new Vector4(x, y, z, w)],
	[Quaternion, (x = 0, y = 0, z = 0, w = 1) => new Quaternion(x, y, z, w)],
];

/** Lists become what the engine keeps in this property. */
export function coerceValueForExistingProperty(current: unknown, value: unknown, name = ""): unknown {
	if (!Array.isArray(value)) {
		return value;
	}
	const make = name === "rotationQuaternion" ? listTypes.at(-1)![1] : listTypes.find(([type]) => current instanceof type)?.[1];
	if (make) {
		return make(...toNumbers(value, current?.constructor.name ?? "Quaternion").map((item) => item ?? (undefined as never)));
	}
	const isVector = value.length === 3 && value.every((item) => Number.isFinite(item)) && !Array.isArray(current);
	return isVector ? new Vector3(...(value as [number, number, number])) : value;
}

/** Attaching a script asks the user. A value that is set here doesn't. */
function refuseScripts(path: string, segments: readonly string[], value: unknown) {
	const place = segments.lastIndexOf("metadata");
	const isScripts =
		place >= 0 && (segments[place + 1] === "scripts" || (place === segments.length - 1 && Object.hasOwn(Object(value), "scripts")));
	if (isScripts) {
		throw new Error(`Cannot set property "${path}": scripts are attached with "attach_script".`);
	}
}

const machinery = ["__proto__", "prototype", "constructor"];

/** Fails for what is no value of an object: its methods, and what links it to its class. */
export function checkPropertyName(owner: object, name: unknown): asserts name is string {
	if (typeof name !== "string" || !name || machinery.includes(name) || typeof (owner as PlainRecord)[name] === "function") {
		throw new Error(`"${name}" is not a property that can be set.`);
	}
}

/** The value at a path; undefined where it leads nowhere. */
export function readPath(target: object, path: unknown): unknown {
	const segments = String(path).split(".");
	if (typeof path !== "string" || segments.some((segment) => machinery.includes(segment))) {
		throw new Error(`"${path}" is no path of a property.`);
	}
	return segments.reduce<unknown>((value, segment) => (value as PlainRecord | null | undefined)?.[segment], target);
}

/** Sets a property by a path such as "material.albedoColor". */
export function deepSet(target: object, path: string, value: unknown): void {
	const segments = path.split(".");
	const fail = (reason: string): never => {
		throw new Error(`Cannot set property "${path}": ${reason}`);
	};
	if (segments.some((segment) => machinery.includes(segment))) {
		fail("it is no value of the object.");
	}
	refuseScripts(path, segments, value);
	const last = segments.pop()!; // a split text has one part at least
	let holder: PlainRecord | null | undefined = target;
	for (const [index, segment] of segments.entries()) {
		if (holder === null || holder === undefined) {
			fail(`"${segments[index - 1]}" is null or undefined.`);
		}
		holder = holder![segment];
	}
	if (holder === null || holder === undefined) {
		fail("parent object is null or undefined.");
	}
	const owner = holder!;
	if (typeof owner !== "object") {
		fail(`"${segments.at(-1)}" has no properties.`);
	}
	if (typeof owner[last] === "function") {
		const setter = last.replace(/^is(?=[A-Z])/, "set");
		if (setter === last || typeof owner[setter] !== "function") {
			fail(`"${last}" is a method, not a property.`);
		}
		owner[setter](value);
		return;
	}
	const isBelowMetadata = segments.includes("metadata") || last === "metadata";
	owner[last] = isBelowMetadata ? value : coerceValueForExistingProperty(owner[last], value, last);
}

export function deepSetAll(target: object, properties: unknown): void {
	for (const [path, value] of Object.entries(properties ?? {})) {
		deepSet(target, path, value);
	}
}
