import { files } from "desktop-shell/page";
import { useCallback, useEffect, useRef, useState } from "react";

/**
 * The URL of an image file that may be overwritten. It changes with the file, because the page caches images by URL. Undefined
 * until the file is found; `check` looks again.
 */
export function useImageUrl(path: string): { url: string | undefined; check(): Promise<void> } {
	const [url, setUrl] = useState<string>();
	const shown = useRef<string>(null);
	const check = useCallback(async () => {
		const status = await files.stat(path);
		if (shown.current === path) {
			setUrl(status ? `${path}?${status.modified}` : undefined);
		}
	}, [path]);
	useEffect(() => {
		shown.current = path;
		void check();
		return () => {
			shown.current = null;
		};
	}, [path, check]);
	return { url, check };
}
