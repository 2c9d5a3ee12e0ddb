import { Minus, Plus } from "lucide-react";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { BusyOverlay } from "../../ui/busy-overlay.tsx";
import { readElementText } from "../../ui/element-text.ts";
import type { useDropZone } from "../dragged.ts";
import { FieldTooltip } from "./field-row.tsx";
import { hiddenWithoutFields, IsSearched, useIsFound, useIsSearching } from "./search.ts";

export interface EditorInspectorSectionFieldProps {
	title: ReactNode;
	/** Muted, at the right of the header. */
	label?: ReactNode;
	tooltip?: ReactNode;
	/** Something in it is still loading. */
	isProcessing?: boolean;
	/** Distinguishes it from other sections with the same title in the panel. */
	sectionKey?: string;
	/** Takes what is dropped anywhere on the section, also on its header. */
	dropHandlers?: ReturnType<typeof useDropZone>["handlers"] | undefined;
	children?: ReactNode;
}

/** The last known heights of sections. */
const heights = new Map<string, number>();
/** Those that were in view. */
const seen = new Set<string>();

/**
 * Panels are long and rebuilt after every undo, so only visible sections are laid out. The others keep their last height, so that
 * the panel doesn't scroll by itself.
 */
function useLazyLayout(sectionKey: string) {
	const section = useRef<HTMLElement>(null);
	useLayoutEffect(() => {
		const element = section.current!;
		const observer = new ResizeObserver(([entry]) => heights.set(sectionKey, entry!.contentRect.height));
		observer.observe(element);
		const follow = ({ skipped }: Partial<ContentVisibilityAutoStateChangeEvent>) =>
			void (skipped ? seen.delete(sectionKey) : seen.add(sectionKey));
		element.addEventListener("contentvisibilityautostatechange", follow);
		// The browser only finds out with the next frame what is in view. Until then, a click on a field would go to the panel around it.
		if (seen.has(sectionKey)) {
			element.style.contentVisibility = "visible";
			requestAnimationFrame(() => {
				element.style.contentVisibility = "";
			});
		}
		return () => {
			element.removeEventListener("contentvisibilityautostatechange", follow);
			observer.disconnect();
		};
	}, [sectionKey]);
	return { ref: section, style: { containIntrinsicHeight: `auto ${heights.get(sectionKey) ?? 120}px` } };
}

export function EditorInspectorSectionField(props: EditorInspectorSectionFieldProps) {
	const { title, label, tooltip, isProcessing, sectionKey, dropHandlers, children } = props;
	const layout = useLazyLayout(`${readElementText(title)} ${sectionKey}`);
	const [isOpen, setOpen] = useState(true);
	const isSearching = useIsSearching();
	const isFound = useIsFound(title);
	const Sign = isOpen ? Minus : Plus;
	return (
		<section
			{...layout}
			{...dropHandlers}
			className={`relative flex w-full flex-col not-last:border-b [content-visibility:auto] ${isSearching && isOpen ? hiddenWithoutFields : ""}`}
		>
			<div className="flex h-7 items-center gap-2 pr-1">
				<button
					type="button"
					aria-expanded={isOpen}
					className="flex h-full min-w-0 grow cursor-default items-center gap-1.5 rounded-md pl-1 text-left font-semibold"
					onClick={() => setOpen(!isOpen)}
				>
					<Sign className="size-3.5 shrink-0 text-muted-foreground" />
					<span className="truncate">{title}</span>
					{label && <span className="ml-auto truncate pl-2 text-sm font-normal text-muted-foreground">{label}</span>}
				</button>
				{tooltip && <FieldTooltip>{tooltip}</FieldTooltip>}
			</div>
			{isOpen && (
				<div data-fields className="flex flex-col gap-1 pb-2">
					{/* If a search finds the title of a section, all its fields are shown. */}
					<IsSearched value={isSearching && !isFound}>{children}</IsSearched>
				</div>
			)}
			{isOpen && isProcessing && <BusyOverlay />}
		</section>
	);
}
