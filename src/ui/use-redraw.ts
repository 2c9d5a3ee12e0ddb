import { useReducer } from "react";

/** Draws the component anew, for what it shows of objects that don't tell of their changes. */
export function useRedraw(): () => void {
	const [, redraw] = useReducer((count: number) => count + 1, 0);
	return redraw;
}
