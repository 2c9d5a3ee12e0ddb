type Axis = "x" | "y" | "z";

/** A vector for fields whose setters do more than assign a value. */
export const makeAxes = (read: (axis: Axis) => number, write: (axis: Axis, value: number) => void): Record<Axis, number> =>
	Object.defineProperties(
		{} as Record<Axis, number>, // it gets them here
		Object.fromEntries(
			(["x", "y", "z"] as const).map((axis) => [
				axis,
				{ enumerable: true, get: () => read(axis), set: (value: number) => write(axis, value) },
			]),
		),
	);
