/*
 * Frames the preview of a file with its icon and base name, and puts whatever the particular
 * preview passes as children below.
 */
import { paths } from "desktop-shell/page";
import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import type { FileInspectorObject } from "../../tools/assets/file-inspector-object.ts";

interface FilePreviewProps {
	/**
	 * A component, not an element: it is renamed to `Icon` above the markup, as JSX takes
	 * lowercase names for HTML tags.
	 */
	icon: LucideIcon;
	object: FileInspectorObject;
	children: ReactNode;
}

/** What every preview of a file begins with. */
export function FilePreview({ icon: Icon, object, children }: FilePreviewProps) {
	return (
		<div className="flex flex-col gap-3 p-1">
			<div className="flex items-center justify-center gap-2 border-b pb-2 text-lg font-bold">
				<Icon className="size-5 shrink-0" aria-hidden />
				<span className="min-w-0 wrap-anywhere">{paths.basename(object.absolutePath)}</span>
			</div>
			{children}
		</div>
	);
}
