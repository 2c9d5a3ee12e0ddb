import { currentWindow } from "desktop-shell/page";
import { useEffect, useSyncExternalStore } from "react";
import { listen } from "../tools/listen.ts";
import { isKnownUnsaved, onUnsavedChangedObservable } from "./unsaved-work.ts";

const subscribe = (redraw: () => void) => listen(onUnsavedChangedObservable, redraw);

/** Whether closing the tab, or the whole window, would ask about changes. */
const useUnsaved = (tab?: string): boolean => useSyncExternalStore(subscribe, () => isKnownUnsaved(tab));

/** Takes no room, so that nothing moves when it comes and goes: it stands behind a title, and in a tab before the name. */
export const UnsavedDot = ({ tab }: { tab?: string }) =>
	useUnsaved(tab) && (
		<span
			aria-hidden
			title="Unsaved changes"
			className={`size-1.5 shrink-0 self-center rounded-full bg-current ${tab === undefined ? "-mr-3 ml-1.5" : "-ml-2.5 mr-1"}`}
		/>
	);

/** Lists of the system show its beginning, so the dot stands first there. */
export function useWindowTitle(title: string): void {
	const isUnsaved = useUnsaved();
	useEffect(() => {
		if (title) {
			currentWindow.setTitle(isUnsaved ? `● ${title}` : title);
		}
	}, [title, isUnsaved]);
}
