// Kinds are told apart by the class name that an object reports, not by `instanceof`: a subclass with a name of its own never
// counts as its base.

/** Empty for everything that isn't an engine object. */
export function classNameOf(value: unknown): string {
	const object = value as { getClassName?: () => string } | null | undefined;
	return typeof object?.getClassName === "function" ? object.getClassName() : "";
}

export function ofClass<T>(...names: string[]): (value: unknown) => value is T {
	const known = new Set(names);
	return (value): value is T => known.has(classNameOf(value));
}

export function anyOf<T>(...guards: ((value: unknown) => boolean)[]): (value: unknown) => value is T {
	return (value): value is T => guards.some((guard) => guard(value));
}
