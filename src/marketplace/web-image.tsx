import { useEffect, useRef, useState } from "react";
import { askWeb } from "../tools/web/ask-web.ts";
import { cn } from "../ui/class-names.ts";

/**
 * An image of a service, loaded once it scrolls into view. The page can't request it itself, because it has no network access
 * until the user trusts the project. If the image can't be loaded, its area stays empty.
 */
export function WebImage({ url, className }: { url: string; className: string }) {
	const element = useRef<HTMLDivElement>(null);
	const [dataUrl, setDataUrl] = useState<string | null>(null);
	useEffect(() => {
		const controller = new AbortController();
		let loaded: string | undefined;
		const load = async () => {
			const bytes = await askWeb("getBytes", { url }, { signal: controller.signal });
			if (!controller.signal.aborted) {
				loaded = URL.createObjectURL(new Blob([bytes]));
				setDataUrl(loaded);
			}
		};
		const sight = new IntersectionObserver(([entry]) => {
			if (entry?.isIntersecting) {
				sight.disconnect();
				load().catch(() => {});
			}
		});
		sight.observe(element.current!);
		return () => {
			sight.disconnect();
			controller.abort();
			if (loaded) {
				URL.revokeObjectURL(loaded);
			}
			setDataUrl(null);
		};
	}, [url]);
	return (
		<div ref={element} className={cn("min-h-0", className)}>
			{dataUrl && (
				<img
					src={dataUrl}
					alt=""
					draggable={false}
					className="size-full object-contain fade-in-0 animate-in"
					onError={() => setDataUrl(null)}
				/>
			)}
		</div>
	);
}
