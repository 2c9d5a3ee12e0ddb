/** What the user typed into the inspector's search box. */
export let inspectorSearch = "";

export function setInspectorSearch(search: string): void {
	inspectorSearch = search;
}
