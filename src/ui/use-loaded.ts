import { useEffect, useState } from "react";

/**
 * What is read of a file: undefined until it has come, null when it can't be had. An answer for a file that isn't shown any
 * more counts no more. `read` has to be the same function each time.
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
