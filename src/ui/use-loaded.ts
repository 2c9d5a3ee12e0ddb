import { useEffect, useState } from "react";

/**
 * Loads the content of a file: undefined while loading, null if it can't be loaded. Ignores answers for a previous file. `read`
 * has to be the same function each time.
 */
export function useLoaded<T>(path: string, read: (path: string) => Promise<T | null>): T | null | undefined {
	const [loaded, setLoaded] = useState<{ path: string; content: T | null }>();
	useEffect(() => {
		let isShown = true;
		const show = (content: T | null) => isShown && setLoaded({ path, content });
		read(path).then(show, () => show(null));
		return () => {
			isShown = false;
		};
	}, [path, read]);
	return loaded?.path === path ? loaded.content : undefined;
}
