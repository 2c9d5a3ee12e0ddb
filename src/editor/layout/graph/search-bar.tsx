/*
 * Shows the search text and the filter switches, and reports what the user changes in them. It
 * keeps no state: values come in through `filters`, and an edit goes out through `onChange` with
 * just the one property that changed, which the caller has to merge into the rest. The same table
 * drives the menu and the check for active filters.
 */
import { ListFilter } from "lucide-react";
import { Fragment } from "react";
import { Button } from "../../../ui/button.tsx";
import {
	DropdownMenu,
	DropdownMenuCheckboxItem,
	DropdownMenuContent,
	DropdownMenuSeparator,
	DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { SearchField } from "../../../ui/search-field.tsx";
import type { GraphFilters } from "./scene-tree.ts";

/**
 * The order is that of the menu, where a separator follows index 0, so a new first entry would
 * take that place.
 */
const switches: [text: string, filter: Exclude<keyof GraphFilters, "search">][] = [
	["Hide Instanced Meshes", "hideInstancedMeshes"],
	["Show Only Lights", "showOnlyLights"],
	["Show Only Decals", "showOnlyDecals"],
	["Show Only Script Attached", "showOnlyScriptAttached"],
];

/**
 * Search text doesn't count: with only `search: "lamp"` set this is false, and the button keeps
 * its plain colour.
 */
export const isFiltering = (filters: GraphFilters): boolean => switches.some(([, filter]) => filters[filter]);

/** The search field above the tree, and the menu of its filters. */
export function GraphSearchBar({ filters, onChange }: { filters: GraphFilters; onChange(change: Partial<GraphFilters>): void }) {
	return (
		<div className="flex items-center gap-1">
			<SearchField label="Search the scene" value={filters.search} onChange={(search) => onChange({ search })} />
			<DropdownMenu>
				<DropdownMenuTrigger asChild>
					<Button variant="ghost" size="icon" aria-label="Filters" className={isFiltering(filters) ? "text-primary" : ""}>
						<ListFilter className="size-4" />
					</Button>
				</DropdownMenuTrigger>
				<DropdownMenuContent align="end">
					{switches.map(([text, filter], index) => (
						<Fragment key={filter}>
							<DropdownMenuCheckboxItem checked={filters[filter]} onCheckedChange={(checked: boolean) => onChange({ [filter]: checked })}>
								{text}
							</DropdownMenuCheckboxItem>
							{index === 0 && <DropdownMenuSeparator />}
						</Fragment>
					))}
				</DropdownMenuContent>
			</DropdownMenu>
		</div>
	);
}
