import { createContext, createElement, type ReactNode, useContext } from "react";
import { readElementText } from "../../ui/element-text.ts";

/** What the user typed into the inspector's search box. */
export let inspectorSearch = "";

export function setInspectorSearch(search: string): void {
	inspectorSearch = search;
}

/** Whether the search hides fields here. Fields in dialogs and menus aren't affected. */
export const IsSearched = createContext(false);

export const useIsSearching = (): boolean => useContext(IsSearched) && inspectorSearch.trim() !== "";

/** Whether a field is visible. One without a label is found by its section or block. */
export function useIsFound(label: ReactNode): boolean {
	const isSearching = useIsSearching();
	return !isSearching || readElementText(label).toLowerCase().includes(inspectorSearch.trim().toLowerCase());
}

/** For elements that aren't fields but are found and hidden like one, with everything in them. */
export function Searched({ label, children }: { label: string; children: ReactNode }): ReactNode {
	return useIsFound(label) ? createElement(IsSearched, { value: false }, children) : null;
}

/** For containers of fields during a search: visible if any field in them was found. Buttons in a heading don't count. */
export const hiddenWithoutFields = "not-has-[input,textarea,[data-fields]_button:not([data-heading]_*),output]:hidden";

/** For a message in place of all fields of a `group/fields`, when none was found. */
export const hiddenWithFields = "group-has-[input,textarea,[data-fields]_button:not([data-heading]_*),output]/fields:hidden";
