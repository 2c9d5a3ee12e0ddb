// These names lead to what all objects share, so they aren't allowed.
export const refusedNames: ReadonlySet<string> = new Set(["__proto__", "prototype", "constructor"]);

function readSegments(path: string): string[] {
	const segments = path.split(".");
	const refused = segments.find((segment) => refusedNames.has(segment));
	if (refused) {
		throw new Error(`"${refused}" is not allowed in a property path ("${path}").`);
	}
	return segments;
}

function step(target: unknown, name: string): unknown {
	// Any object can be walked by name; numbers and texts have no properties to offer.
	return target !== null && (typeof target === "object" || typeof target === "function")
		? (target as Record<string, unknown>)[name]
		: undefined;
}

/** The value at a dotted path such as "material.albedoColor.r"; undefined where the path ends early. */
export function GetPropertyByPath(target: object, path: string): unknown {
	return readSegments(path).reduce<unknown>(step, target);
}

export function SetPropertyByPath(target: object, path: string, value: unknown): void {
	const segments = readSegments(path);
	const name = segments.pop()!;
	const owner = segments.reduce<unknown>(step, target);
	if (owner === null || typeof owner !== "object") {
		throw new Error(`Can't set "${path}": there is no "${segments.join(".")}".`);
	}
	(owner as Record<string, unknown>)[name] = value;
}
