/*
 * Centres a large, faint icon, a title and optional further content in its parent, whose height it
 * fills.
 */
import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";

/** Shown when there is no content yet. */
export function EmptyState({ icon: Icon, title, children }: { icon: LucideIcon; title: ReactNode; children?: ReactNode }) {
	return (
		<div className="flex h-full flex-col items-center justify-center gap-3 p-6 text-center text-muted-foreground">
			<Icon size={96} strokeWidth={1} className="opacity-40" />
			<div className="text-lg">{title}</div>
			{children}
		</div>
	);
}
