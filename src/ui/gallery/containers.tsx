/*
 * Gallery samples of components that hold other content, from a large tree to split panels. The
 * tree, the reorderable list and the rectangle selection are controlled, so each has a small
 * component with its state: a callback reports what the user did, the sample stores it, and the
 * next render hands it back. The other samples have fixed content or, like the tabs, are given
 * just a starting value. The list and the selection area also contain a popover, whose events
 * bubble to them through React's tree.
 */
import { Box, FolderSearch, Info } from "lucide-react";
import { useState } from "react";
import { Breadcrumb, BreadcrumbItem, BreadcrumbLink, BreadcrumbList, BreadcrumbPage, BreadcrumbSeparator } from "../breadcrumb.tsx";
import { Callout } from "../callout.tsx";
import { Checkbox } from "../checkbox.tsx";
import { EmptyState } from "../empty-state.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../popover.tsx";
import { ReorderableList } from "../reorderable-list.tsx";
import { ResizableHandle, ResizablePanel, ResizablePanelGroup } from "../resizable.tsx";
import { SelectionArea } from "../selection-area.tsx";
import { Table, TableBody, TableCaption, TableCell, TableHead, TableHeader, TableRow } from "../table.tsx";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../tabs.tsx";
import { Tree, type TreeRow } from "../tree.tsx";
import { Sample } from "./sample.tsx";

/**
 * The type refers to itself so that child rows have an `id` and a `name` too.
 */
interface SceneRow extends TreeRow<SceneRow> {
	/**
	 * Unique in the whole tree: group 2 has 2000 and its rows have 2001 to 2100. With 1000 rows in
	 * a group, the last would collide with the next group. The first group has 0, so an id must
	 * not be tested for being truthy.
	 */
	id: number;
	name: string;
}

/** 100 groups of 100 rows: 10,100 in all. */
const createRows = (): SceneRow[] =>
	Array.from({ length: 100 }, (_, group) => ({
		id: group * 1000,
		name: `Group ${group}`,
		isExpanded: true,
		childNodes: Array.from({ length: 100 }, (_, index) => ({ id: group * 1000 + index + 1, name: `Mesh ${group}.${index}` })),
	}));

function TreeSample() {
	// `createRows` is passed without calling it, so that later renders don't build all the rows
	// again.
	const [rows, setRows] = useState(createRows);
	// Makes the given rows the whole selection: they get `true` and all others `false`. A click
	// passes one row, a span several, and a call without rows would clear the selection.
	const select = (...selected: SceneRow[]) => {
		// The tree has two levels, and each group has `childNodes`, so this reaches every row,
		// also those in collapsed groups. Rows on a third level would keep their old selection.
		for (const row of rows.flatMap((group) => [group, ...group.childNodes!])) {
			// This compares objects, not ids, so the rows must be the very ones that the tree was
			// given. Copies of them would select nothing.
			row.isSelected = selected.includes(row);
		}
		// The rows were changed in place, so the new array is what tells React of a change. With
		// the old one, it would see the same state and skip the render.
		setRows([...rows]);
	};
	return (
		<div className="h-64 w-full rounded-md border bg-field">
			<Tree<SceneRow>
				rows={rows}
				getId={(row) => row.id}
				renderIcon={() => <Box className="size-4 shrink-0 text-muted-foreground" />}
				renderLabel={(row) => <span className="truncate">{row.name}</span>}
				onToggle={(row) => {
					// Only the flag changes: the children of a collapsed group stay in
					// `childNodes` and keep their selection.
					row.isExpanded = !row.isExpanded;
					setRows([...rows]);
				}}
				onClick={(row) => select(row)}
				onSpan={(spanned) => select(...spanned)}
			/>
		</div>
	);
}

/**
 * The texts serve as keys, so no two items may be equal. The items differ in content: plain text,
 * a button with `data-grip`, and a text beside a popover's trigger.
 */
function ReorderSample() {
	// `setItems` is passed as `onReorder` directly, so what the list reports has to be the
	// complete new order, not just the item that moved.
	const [items, setItems] = useState(["Idle", "Walk", "Run", "Jump"]);
	return (
		<ReorderableList
			className="w-full gap-1"
			items={items}
			getKey={(item) => item}
			onReorder={setItems}
			renderItem={(item) => (
				<div className="flex justify-between rounded-md border bg-field px-2 py-1">
					{item === "Jump" ? (
						<>
							<span>Jump</span>
							<PopoverSample />
						</>
					) : item === "Walk" ? (
						<button data-grip>{item}</button>
					) : (
						item
					)}
				</div>
			)}
		/>
	);
}

/** The popover is elsewhere on the page, but its events also reach the list. */
const PopoverSample = () => (
	<Popover>
		<PopoverTrigger>Open</PopoverTrigger>
		<PopoverContent>Beside the controls</PopoverContent>
	</Popover>
);

/**
 * The keys are the strings "0" to "23", as attributes hold text: numbers in `selected` would never
 * match in `includes`. The popover's trigger is in the area too, but has no key.
 */
function SelectionSample() {
	const [selected, setSelected] = useState<string[]>([]);
	return (
		<SelectionArea className="h-40 w-full rounded-md border bg-field p-4" selected={selected} onSelect={setSelected}>
			<div className="grid grid-cols-4 gap-4">
				{Array.from({ length: 24 }, (_, index) => String(index)).map((key) => (
					<div
						key={key}
						data-selectable-key={key}
						className={`grid h-12 place-content-center rounded-md ${selected.includes(key) ? "bg-selection" : "bg-muted"}`}
					>
						{key}
					</div>
				))}
				<PopoverSample />
			</div>
		</SelectionArea>
	);
}

/**
 * The table's selection is fixed: only index 1, metal.png, has the selected state and a checked
 * box. The sizes come from the index as well: 128, 256 and 384 kB.
 */
export function ContainerSamples() {
	return (
		<>
			<Sample title="Tree of 10,100 rows">
				<TreeSample />
			</Sample>
			<Sample title="Reorderable list">
				<ReorderSample />
			</Sample>
			<Sample title="Rectangle selection">
				<SelectionSample />
			</Sample>
			<Sample title="Tabs">
				<Tabs defaultValue="entity" className="w-full">
					<TabsList className="w-full">
						<TabsTrigger value="entity">
							<Box /> Entity
						</TabsTrigger>
						<TabsTrigger value="decal">Decal</TabsTrigger>
					</TabsList>
					<TabsContent value="entity">The entity</TabsContent>
					<TabsContent value="decal">The decal</TabsContent>
				</Tabs>
				<Breadcrumb>
					<BreadcrumbList>
						<BreadcrumbItem>
							<BreadcrumbLink>assets</BreadcrumbLink>
						</BreadcrumbItem>
						<BreadcrumbSeparator />
						<BreadcrumbItem>
							<BreadcrumbLink>textures</BreadcrumbLink>
						</BreadcrumbItem>
						<BreadcrumbSeparator />
						<BreadcrumbItem>
							<BreadcrumbPage>wood</BreadcrumbPage>
						</BreadcrumbItem>
					</BreadcrumbList>
				</Breadcrumb>
				<Callout icon={Info} title="Note">
					A remark that stands out.
				</Callout>
			</Sample>
			<Sample title="Table">
				<Table>
					<TableHeader>
						<TableRow>
							<TableHead className="w-8" />
							<TableHead>Name</TableHead>
							<TableHead>Size</TableHead>
						</TableRow>
					</TableHeader>
					<TableBody>
						{["wood.png", "metal.png", "sky.env"].map((name, index) => (
							<TableRow key={name} data-state={index === 1 ? "selected" : undefined}>
								<TableCell>
									<Checkbox aria-label={name} checked={index === 1} />
								</TableCell>
								<TableCell>{name}</TableCell>
								<TableCell>{(index + 1) * 128} kB</TableCell>
							</TableRow>
						))}
					</TableBody>
					<TableCaption>Three files</TableCaption>
				</Table>
			</Sample>
			<Sample title="Split panels">
				<div className="h-28 w-full rounded-md border">
					<ResizablePanelGroup orientation="horizontal">
						<ResizablePanel defaultSize="30%" minSize="20%" className="p-2">
							Left
						</ResizablePanel>
						<ResizableHandle />
						<ResizablePanel className="p-2">Right</ResizablePanel>
					</ResizablePanelGroup>
				</div>
			</Sample>
			<Sample title="Empty state">
				<div className="w-full">
					<EmptyState icon={FolderSearch} title="No object selected" />
				</div>
			</Sample>
		</>
	);
}
