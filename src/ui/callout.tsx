/*
 * Draws a bordered box with an optional icon, title and text; the icon keeps its size while the
 * text beside it may shrink and wrap.
 */
import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";

/** A highlighted note. */
export function Callout({ icon: Icon, title, children }: { icon?: LucideIcon; title?: ReactNode; children?: ReactNode }) {
	return (
		<div className="flex gap-2 rounded-md border border-ring/40 bg-selection/40 p-3">
			{Icon && <Icon className="mt-px size-4 shrink-0 text-ring" />}
			<div className="min-w-0 grow">
				{title && <div className="font-medium">{title}</div>}
				{children}
			</div>
		</div>
	);
}
