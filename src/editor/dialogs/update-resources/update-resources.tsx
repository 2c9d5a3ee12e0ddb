/*
 * Asks for a model file, loads it outside the scene and shows its meshes and animation groups in
 * two tables, where the user marks rows and chooses the nodes they apply to. The rows of the
 * loaded Resources are the only record of these choices: the tables write to them in place and
 * then redraw, and Update passes the same object to updateResources. The file's container belongs
 * to the dialog and is disposed when that unmounts, so an update has to run before closing.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { paths } from "desktop-shell/page";
import type { Node, Scene } from "korvale";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { openSingleFileDialog } from "../../../tools/dialog.ts";
import { Button } from "../../../ui/button.tsx";
import { Checkbox } from "../../../ui/checkbox.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../ui/select.tsx";
import { showDialog } from "../../../ui/show-dialog.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { Table, TableBody, TableCaption, TableCell, TableHead, TableHeader, TableRow } from "../../../ui/table.tsx";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../../ui/tabs.tsx";
import { useRedraw } from "../../../ui/use-redraw.ts";
import type { Editor } from "../../main.tsx";
import { tellFailure } from "../../tell-failure.ts";
import { loadResources, type Resources, updateResources } from "./resources.ts";

const filters = [
	{ name: "GLTF", extensions: ["gltf", "glb"] },
	{ name: "Korvale Scene File", extensions: ["korvale"] },
];

/** Lets the user replace geometry and animations of an imported model with those of a file. */
export async function showUpdateResourcesFromAsset(editor: Editor, node: Node): Promise<void> {
	const path = openSingleFileDialog({
		title: "Select the asset to update the hierarchy from",
		filters,
		defaultPath: editor.layout.assets.state.browsedPath ?? undefined,
	});
	if (!path) {
		return;
	}
	// onClose uses `dialog` before it is assigned, which works because it is only called once the
	// dialog is shown.
	const dialog = showDialog(
		"Update Resources From Asset",
		<UpdateResourcesFromAsset editor={editor} object={node} filename={path} onClose={() => dialog.close()} />,
		true,
	);
	await dialog.wait();
}

interface UpdateResourcesProps {
	editor: Editor;
	object: Node;
	filename: string;
	onClose(): void;
}

function UpdateResourcesFromAsset({ editor, object, filename, onClose }: UpdateResourcesProps) {
	const [resources, setResources] = useState<Resources | null>(null);
	const scene = useRef<Scene>(object.getScene()).current;
	// Keeps the function of the first render. The effect below depends on it, and a new onClose at
	// each render would otherwise load the file again.
	const close = useRef(onClose).current;

	// The file's objects are disposed with the dialog, even if it closes before they have loaded.
	useEffect(() => {
		// The promise is kept, not just its result, so that the cleanup can reach a container that
		// arrives after the dialog has closed.
		const loading = loadResources(scene, object, filename);
		loading.then(setResources, (error) => {
			tellFailure(editor, error);
			close();
		});
		// A failed load has no container to dispose and was already reported above. Without the
		// catch, this second chain would end in an unhandled rejection.
		return () => void loading.then(({ container }) => container.dispose()).catch(() => {});
	}, [editor, scene, object, filename, close]);

	return (
		<div className="flex max-h-[50vh] min-w-[50vw] flex-col gap-2">
			<div>{paths.basename(filename)}</div>
			{resources ? <ResourceTabs resources={resources} /> : <SpinnerUIComponent width={32} />}
			<footer className="flex justify-end gap-2">
				<Button variant="outline" onClick={onClose}>
					Cancel
				</Button>
				<Button
					disabled={!resources}
					onClick={() => {
						// The object can be deleted while the dialog is open. Then nothing is
						// applied, and the dialog just closes.
						if (resources && !object.isDisposed()) {
							// Must come before onClose: it takes the geometry in use out of the
							// container, which closing disposes.
							updateResources(scene, resources);
						}
						onClose();
					}}
				>
					Update
				</Button>
			</footer>
		</div>
	);
}

/**
 * The data-scrolls attribute on the tabs is what ResourceTable looks for to find its scrolling
 * element, so the two have to change together.
 */
function ResourceTabs({ resources }: { resources: Resources }) {
	const { container, objectMeshes, objectTransformNodes, assetMeshes, assetAnimationGroups } = resources;
	const redraw = useRedraw();
	/** The rows are what the user changes. */
	const change = (write: () => void) => {
		write();
		redraw();
	};
	// Saves choosing the same node for each clip. Only marked rows that have none yet are filled:
	// with three marked and empty, the first choice sets all three, and a later one changes just
	// its own row.
	const shareWithMarked = (key: "rootNode" | "matchedRootNode", value: Resources["objectTransformNodes"][number]) => {
		for (const row of assetAnimationGroups.filter(({ update }) => update)) {
			row[key] ??= value;
		}
	};
	return (
		<Tabs defaultValue="meshes" className="min-h-0 overflow-auto" data-scrolls>
			<TabsList>
				<TabsTrigger value="meshes">Meshes</TabsTrigger>
				<TabsTrigger value="animations">Animations</TabsTrigger>
			</TabsList>
			<TabsContent value="meshes">
				<ResourceTable caption="List of all available meshes." columns={["Name", "Target Mesh"]} rows={assetMeshes} onChange={redraw}>
					{(row) => (
						<ResourceRow key={row.object.uniqueId} row={row} onChange={redraw}>
							<NodeSelect
								label={`Target of ${row.object.name}`}
								nodes={objectMeshes}
								value={row.matchedResource}
								isDisabled={!row.update}
								onChoose={(mesh) => change(() => (row.matchedResource = mesh))}
							/>
						</ResourceRow>
					)}
				</ResourceTable>
			</TabsContent>
			<TabsContent value="animations">
				<ResourceTable
					caption="List of all available animation groups."
					columns={["Name", "Root Node", "Asset Root Node"]}
					rows={assetAnimationGroups}
					onChange={redraw}
				>
					{(row) => (
						<ResourceRow key={row.object.uniqueId} row={row} onChange={redraw}>
							<NodeSelect
								label={`Root node of ${row.object.name}`}
								nodes={[...objectMeshes, ...objectTransformNodes]}
								value={row.rootNode}
								isDisabled={!row.update}
								onChoose={(node) =>
									change(() => {
										// Set directly, because shareWithMarked would leave a node
										// that was chosen earlier.
										row.rootNode = node;
										shareWithMarked("rootNode", node);
									})
								}
							/>
							<NodeSelect
								label={`Asset root node of ${row.object.name}`}
								nodes={[...container.meshes, ...container.transformNodes]}
								value={row.matchedRootNode}
								isDisabled={!row.update}
								onChoose={(node) =>
									change(() => {
										// A marked group is applied only if it has this node as
										// well as the root node in the scene.
										row.matchedRootNode = node;
										shareWithMarked("matchedRootNode", node);
									})
								}
							/>
						</ResourceRow>
					)}
				</ResourceTable>
			</TabsContent>
		</Tabs>
	);
}

interface ResourceTableProps<T> {
	caption: string;
	columns: string[];
	rows: readonly T[];
	onChange(): void;
	children(row: T): ReactNode;
}

/**
 * In pixels. Rows aren't measured, so the scroll positions rest on this number and it has to match
 * the height that a row is drawn with. A thousand rows take up 33,000.
 */
const rowHeight = 33;

/** Buildings have thousands of parts. */
function ResourceTable<T extends { update: boolean }>({ caption, columns, rows, onChange, children }: ResourceTableProps<T>) {
	const body = useRef<HTMLTableSectionElement>(null);
	const virtualizer = useVirtualizer({
		count: rows.length,
		// The tabs scroll, not the table. Before the body is mounted there is no element yet.
		getScrollElement: () => body.current?.closest<HTMLElement>("[data-scrolls]") ?? null,
		estimateSize: () => rowHeight,
		overscan: 4,
	});
	// Only these rows are drawn. An empty row above and one below take up the height of the
	// others: if row 100 is the first drawn, the upper one is 100 * 33 = 3,300 pixels high.
	const shown = virtualizer.getVirtualItems();
	// every() is true for an empty list, so without the check on the length a table without rows
	// would show "All" as marked.
	const areAllMarked = rows.length > 0 && rows.every(({ update }) => update);
	const toggleAll = () => {
		for (const row of rows) {
			// Covers the rows that aren't drawn too. If only some are marked, all become marked.
			row.update = !areAllMarked;
		}
		onChange();
	};
	return (
		<Table>
			<TableCaption>{caption}</TableCaption>
			<TableHeader>
				<TableRow>
					<TableHead>
						<Checkbox aria-label="All" checked={areAllMarked} onClick={toggleAll} />
					</TableHead>
					{columns.map((column) => (
						<TableHead key={column}>{column}</TableHead>
					))}
				</TableRow>
			</TableHeader>
			<TableBody ref={body}>
				<tr style={{ height: shown[0]?.start ?? 0 }} />
				{shown.map(({ index }) => children(rows[index]!))}
				<tr style={{ height: virtualizer.getTotalSize() - (shown.at(-1)?.end ?? 0) }} />
			</TableBody>
		</Table>
	);
}

/**
 * The little that rows of meshes and of animation groups have in common.
 */
interface ResourceRowProps {
	row: { object: { name: string }; update: boolean };
	onChange(): void;
	children: ReactNode;
}

/** A click anywhere but on a list marks it. */
function ResourceRow({ row, onChange, children }: ResourceRowProps) {
	// The checkbox has no handler of its own: a click on it bubbles up to the row. With a handler
	// on both, one click would toggle twice.
	const toggle = () => {
		row.update = !row.update;
		onChange();
	};
	return (
		<TableRow onClick={toggle}>
			<TableCell>
				<Checkbox aria-label={row.object.name} checked={row.update} />
			</TableCell>
			<TableCell>{row.object.name}</TableCell>
			{children}
		</TableRow>
	);
}

interface NodeSelectProps<T extends Node> {
	label: string;
	nodes: readonly T[];
	value: T | null;
	isDisabled: boolean;
	onChoose(node: T): void;
}

/** If several nodes share a name, the first is used. */
function NodeSelect<T extends Node>({ label, nodes, value, isDisabled, onChoose }: NodeSelectProps<T>) {
	// A closed list has no entries: with those of all rows, a thousand parts would make a million.
	const [isOpen, setOpen] = useState(false);
	// Choices are found again by name, so each name is listed once and nodes without one are left
	// out.
	const names = isOpen ? [...new Set(nodes.map(({ name }) => name).filter(Boolean))] : [];
	// Without stopPropagation, a click on the list would reach the row and toggle its mark. The
	// name is also passed to SelectValue itself, as a closed list has no entry to take it from.
	return (
		<TableCell onClick={(event) => event.stopPropagation()}>
			<Select
				open={isOpen}
				onOpenChange={setOpen}
				disabled={isDisabled}
				value={value?.name ?? ""}
				onValueChange={(name) => onChoose(nodes.find((node) => node.name === name)!)}
			>
				<SelectTrigger size="sm" aria-label={label}>
					<SelectValue placeholder="???">{value?.name}</SelectValue>
				</SelectTrigger>
				<SelectContent>
					{names.map((name) => (
						<SelectItem key={name} value={name}>
							{name}
						</SelectItem>
					))}
				</SelectContent>
			</Select>
		</TableCell>
	);
}
