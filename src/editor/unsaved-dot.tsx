import { currentWindow } from "desktop-shell/page";
import { useEffect, useSyncExternalStore } from "react";
import { listen } from "../tools/listen.ts";
import { tellUnsaved } from "./unsaved-elsewhere.ts";
import { isKnownUnsaved, onUnsavedChangedObservable } from "./unsaved-work.ts";

const subscribe = (redraw: () => void) => listen(onUnsavedChangedObservable, redraw);

/** Whether closing the tab, or the whole window, would ask about unsaved changes. */
const useUnsaved = (tab?: string): boolean => useSyncExternalStore(subscribe, () => isKnownUnsaved(tab));

/** It takes no space, so that nothing moves when it appears or disappears: it is placed behind a title, and in a tab before the name. */
export const UnsavedDot = ({ tab }: { tab?: string }) =>
	useUnsaved(tab) && (
		<span
			aria-hidden
			title="Unsaved changes"
			className={`size-1.5 shrink-0 self-center rounded-full bg-current ${tab === undefined ? "-mr-3 ml-1.5" : "-ml-2.5 mr-1"}`}
		/>
	);

/** The system's lists of windows cut off the end of a title, so the dot comes first there. Other windows hear of it, too. */
export function useWindowTitle(title: string): void {
	const isUnsaved = useUnsaved();
	useEffect(() => {
		if (title) {
			currentWindow.setTitle(isUnsaved ? `● ${title}` : title);
		}
	}, [title, isUnsaved]);
	useEffect(() => (title && isUnsaved ? tellUnsaved(title) : undefined), [title, isUnsaved]);
}
