import { createContext, createElement, type ReactNode, useContext } from "react";
import { readElementText } from "../../ui/element-text.ts";

/** What the user typed into the inspector's search box. */
export let inspectorSearch = "";

export function setInspectorSearch(search: string): void {
	inspectorSearch = search;
}

/** Whether the search hides fields here. They stand in dialogs and menus too, where it means nothing. */
export const IsSearched = createContext(false);

export const useIsSearching = (): boolean => useContext(IsSearched) && inspectorSearch.trim() !== "";

/** Whether a field is shown. One without a label is found with what it belongs to. */
export function useIsFound(label: ReactNode): boolean {
	const isSearching = useIsSearching();
	return !isSearching || readElementText(label).toLowerCase().includes(inspectorSearch.trim().toLowerCase());
}

/** What is no field, but is found and hidden like one, with all that is in it. */
export function Searched({ label, children }: { label: string; children: ReactNode }): ReactNode {
	return useIsFound(label) ? createElement(IsSearched, { value: false }, children) : null;
}

/** For what holds fields, while somebody searches: it is there for those that were found. Buttons of a heading are none. */
export const hiddenWithoutFields = "not-has-[input,textarea,[data-fields]_button:not([data-heading]_*),output]:hidden";

/** For what stands in the place of all fields of a `group/fields` when none was found. */
export const hiddenWithFields = "group-has-[input,textarea,[data-fields]_button:not([data-heading]_*),output]/fields:hidden";
