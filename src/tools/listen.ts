import type { Observable } from "korvale";

/**
 * Returns a function to stop, for what ends with the listener:
 *
 *     this._stops.push(listen(onSceneClosingObservable, () => this._hide()));
 *     useEffect(() => listen(session.onChanged, redraw), [session, redraw]);
 */
export function listen<T>(observable: Observable<T>, react: (payload: T) => void): () => void {
	const observer = observable.add(react);
	return () => void observable.remove(observer);
}
