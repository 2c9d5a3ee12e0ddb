import { useReducer } from "react";

/** Returns a function that renders the component again, for objects that don't report their changes. */
export function useRedraw(): () => void {
	const [, redraw] = useReducer((count: number) => count + 1, 0);
	return redraw;
}
