// These lead to prototypes, which all objects share.
const refusedNames = new Set(["__proto__", "prototype", "constructor"]);

function readPath(path: string): string[] {
	const names = path.split(".");
	const refused = names.find((name) => refusedNames.has(name));
	if (refused) {
		throw new Error(`"${refused}" is not allowed in a property path ("${path}").`);
	}
	return names;
}

/** `object[name]` tells the compiler nothing about the type: the caller names a path that the object has. */
const member = (owner: unknown, name: string): unknown => (owner as Record<string, unknown>)[name];

/** The value at a dotted path such as "ambientColor.r". Fails when the path ends before its last name. */
export function getInspectorPropertyValue(object: object, property: string): unknown {
	return readPath(property).reduce<unknown>(member, object);
}

/** Assigns through the member's own setter: "position" replaces the vector, "position.x" changes the one that is there. */
export function setInspectorEffectivePropertyValue(object: object, property: string, newValue: unknown): void {
	const names = readPath(property);
	const last = names.pop()!;
	(names.reduce<unknown>(member, object) as Record<string, unknown>)[last] = newValue;
}
