import { BaseTexture, Color3, Color4, Material, type PlainRecord, Quaternion, Vector2, Vector3, Vector4 } from "korvale";
import { isRecord } from "../kinds/files/unread-values.ts";
import { isLinked } from "../tools/scene/contents.ts";

// Converts the plain values of agents to what the engine keeps in a property. Agents name properties by dotted paths.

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

/** Engine type → how to create it from a list. Missing elements get defaults. */
const listTypes: [type: abstract new (...values: never[]) => object, make: (...values: number[]) => object][] = [
	[Color3, (r = 0, g = 0, b = 0) => new Color3(r, g, b)],
	[Color4, (r = 0, g = 0, b = 0, a = 1) => new Color4(r, g, b, a)],
	[Vector2, (x = 0, y = 0) => new Vector2(x, y)],
	[Vector3, (x = 0, y = 0, z = 0) => new Vector3(x, y, z)],
	[Vector4, (x = 0, y = 0, z = 0, w = 0) => new Vector4(x, y, z, w)],
	[Quaternion, (x = 0, y = 0, z = 0, w = 1) => new Quaternion(x, y, z, w)],
];

/** Creates what the engine keeps in this property from a list. */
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

/** A vector, a colour or a quaternion. */
export const isListed = (value: unknown) => listTypes.some(([type]) => value instanceof type);

/** An instance of a class of the engine or the editor. */
const isObject = (value: unknown) =>
	typeof value === "object" && value !== null && !Array.isArray(value) && Object.getPrototypeOf(value) !== Object.prototype;

/** Properties that refer to other objects, also while they are empty. */
const links = /^(parent|material|skeleton|morphTargetManager|physics\w+|animations|clipPlane\d?)$|texture/i;

/** The URL of a file: setting it would make the page send a request to any server. Textures load by their names, too. */
const isUrl = (owner: object, name: string) => name === "source" || name === "url" || (name === "name" && owner instanceof BaseTexture);

const plainKinds: Readonly<Record<string, string>> = { number: "a number", boolean: "true or false", string: "a text" };

/**
 * Why a value can't be set: every later frame or the next save would fail, or the file would be invalid when it is opened again.
 * The engine tolerates all other values.
 */
function findFault(owner: object, name: string, value: unknown): string | null {
	const current = (owner as PlainRecord)[name];
	if (isReadOnly(owner, name)) {
		return "it can only be read.";
	}
	if (isUrl(owner, name)) {
		return "it is the address of a file, and files have tools of their own.";
	}
	if (name === "doNotSerialize") {
		return 'the next save would drop the object. To keep it out of games, set "metadata.doNotSerialize".';
	}
	if (name === "metadata") {
		const hasScripts = Object.hasOwn(Object(current), "scripts");
		return hasScripts
			? 'with it the scripts would go. Set single values, such as "metadata.price".'
			: isRecord(value ?? {})
				? null
				: "it takes a record.";
	}
	if (name === "rotationQuaternion" || isListed(current)) {
		const isTaken = Array.isArray(value) || (value === null && name === "rotationQuaternion");
		return isTaken ? null : `it takes a list of numbers (${current?.constructor.name ?? "Quaternion"}).`;
	}
	if (isListed(owner)) {
		return Number.isFinite(value) ? null : "it takes a number.";
	}
	// "useAlphaFromAlbedoTexture" is a boolean.
	if (current instanceof Material || (links.test(name) && !["boolean", "number", "string"].includes(typeof current))) {
		return value === null ? null : "it leads to another object. Only null can be set here; tools of their own set the rest.";
	}
	if (Array.isArray(current)) {
		// Such as the meshes of a scene.
		const isPlain = current.length > 0 && current.every((item) => typeof item !== "object");
		return isPlain && Array.isArray(value) ? null : "it is a list of objects, which have tools of their own.";
	}
	if (isObject(current)) {
		return "it is an object of its own. Set what is in it, by a longer path.";
	}
	if (name === "id" && typeof value === "string" && !/^[^./\\][^/\\]*$/.test(value)) {
		return "its file is named by it, so it takes no slashes, and no dot in front.";
	}
	const kind = plainKinds[typeof current];
	const isEmptied = value === null && typeof current !== "string";
	return kind && !isEmptied && typeof value !== typeof current ? `it takes ${kind}.` : null;
}

/** It has a getter and no setter, defined in its class or in a base class. */
function isReadOnly(owner: object, name: string): boolean {
	for (let holder: object | null = owner; holder; holder = Object.getPrototypeOf(holder)) {
		const own = Object.getOwnPropertyDescriptor(holder, name);
		if (own) {
			return own.get !== undefined && own.set === undefined;
		}
	}
	return false;
}

const machinery = ["__proto__", "prototype", "constructor"];

/** The parts of a path such as "material.albedoColor". `value`: what is to be set there. */
function readSegments(path: unknown, value?: unknown): string[] {
	const segments = String(path).split(".");
	const fail = (reason: string): never => {
		throw new Error(`Cannot set property "${path}": ${reason}`);
	};
	if (typeof path !== "string" || segments.some((segment) => machinery.includes(segment))) {
		fail("the object has no such value.");
	}
	// Attaching a script asks the user for permission. Setting a value here doesn't.
	const isOfScripts = (segment: string, index: number) =>
		segment === "metadata" &&
		(segments[index + 1] === "scripts" || (index === segments.length - 1 && Object.hasOwn(Object(value), "scripts")));
	if (segments.some(isOfScripts)) {
		fail('scripts are attached with "attach_script".');
	}
	return segments;
}

/** The value at a path; undefined when the path doesn't exist. */
export const readPath = (target: object, path: unknown): unknown =>
	readSegments(path).reduce<unknown>((value, segment) => (value as PlainRecord | null | undefined)?.[segment], target);

/** Fails for properties that can't take a texture. Those of a material may have any name. */
export function checkTextureSlot(material: Material, name: unknown): asserts name is string {
	const current = typeof name === "string" && name && !machinery.includes(name) ? (material as unknown as PlainRecord)[name] : "";
	const isFree = current === undefined || (current === null && /texture/i.test(String(name)) && !isReadOnly(material, String(name)));
	if (!isFree && !(current instanceof BaseTexture)) {
		throw new Error(`"${name}" is not a texture property.`);
	}
}

/** Sets a property by a path such as "material.albedoColor". Returns whether the property is new to the object. */
export function deepSet(target: object, path: string, value: unknown): boolean {
	const segments = readSegments(path, value);
	const fail = (reason: string): never => {
		throw new Error(`Cannot set property "${path}": ${reason}`);
	};
	const last = segments.pop()!; // `split` returns at least one part
	let holder: PlainRecord | null | undefined = target;
	for (const [index, segment] of segments.entries()) {
		if (holder === null || holder === undefined) {
			fail(`"${segments[index - 1]}" is null or undefined.`);
		}
		holder = holder![segment];
		if (isLinked(Object(holder))) {
			fail(`"${segment}" belongs to a linked scene and cannot be edited here.`);
		}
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
		if (typeof value !== "boolean") {
			fail("it takes true or false."); // as its name says
		}
		owner[setter](value);
		return false;
	}
	const isBelowMetadata = segments.includes("metadata");
	const fault = isBelowMetadata ? null : findFault(owner, last, value);
	if (fault) {
		fail(fault);
	}
	const isNew = !isBelowMetadata && last !== "metadata" && !(last in owner);
	owner[last] = isBelowMetadata || last === "metadata" ? value : coerceValueForExistingProperty(owner[last], value, last);
	return isNew;
}

/** Added to a tool's answer: names that an object didn't have are mostly misspelt. */
export const tellUnknown = (unknownProperties: string[]) => (unknownProperties.length > 0 ? { unknownProperties } : {});

export function deepSetAll(target: object, properties: unknown): ReturnType<typeof tellUnknown> {
	const entries = Object.entries(properties ?? {});
	return tellUnknown(entries.filter(([path, value]) => deepSet(target, path, value)).map(([path]) => path));
}
