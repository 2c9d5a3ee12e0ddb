import type { ReactNode } from "react";

/** A named piece of the gallery; page tests find it by its heading. */
export function Sample({ title, children }: { title: string; children: ReactNode }) {
	return (
		<section aria-label={title} className="flex break-inside-avoid flex-col gap-2 rounded-lg border bg-card p-3">
			<h2 className="text-sm font-medium text-muted-foreground">{title}</h2>
			<div className="flex flex-wrap items-center gap-2">{children}</div>
		</section>
	);
}
