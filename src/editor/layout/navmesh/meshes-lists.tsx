/*
 * Shows two lists, one of the meshes that the navigation mesh is made from and one of its
 * obstacles, through one shared component. The wrappers differ in the entry they make for a
 * dropped mesh and in what follows a change: static meshes wait for the next update unless their
 * list was just emptied, while obstacles are placed at once. Dropping, toggling and removing each
 * hand a whole array to onItemsChange, which writes it to the editor's configuration and leads to
 * a new render. The rows are the entries found in the open scene, filtered by the search.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import type { AbstractMesh, Scene } from "korvale";
import { Box, X } from "lucide-react";
import { type MouseEvent, useMemo, useState } from "react";
import { isSceneLinkNode } from "../../../tools/guards/scene.ts";
import { getMenuKeys, type SelectionKeys } from "../../../tools/os.ts";
import { findOwn } from "../../../tools/scene/contents.ts";
import { cn } from "../../../ui/class-names.ts";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../../ui/context-menu.tsx";
import { MenuGroups } from "../../../ui/menu-groups.tsx";
import { SearchField } from "../../../ui/search-field.tsx";
import { toast } from "../../../ui/toaster.tsx";
import { graphNodeDragType, useDropZone } from "../../dragged.ts";
import type { EditorWindow } from "../../editor-window.ts";
import { useKeyboardScope } from "../../keyboard-scope.ts";
import { tellFailure } from "../../tell-failure.ts";
import type { NavMeshObstacleMeshEntry, NavMeshStaticMeshEntry } from "./configuration.ts";
import type NavMeshEditor from "./editor.tsx";
import { getSolidMeshes, indexMeshes, listMeshes } from "./meshes.ts";
import { selectByClick } from "./selection.ts";

interface ListProps {
	editor: EditorWindow;
	navMeshEditor: NavMeshEditor;
}

export function NavMeshEditorMeshesList({ editor, navMeshEditor }: ListProps) {
	return (
		<NavMeshEditorListComponent<NavMeshStaticMeshEntry>
			title="Static meshes"
			editor={editor}
			items={navMeshEditor.configuration.staticMeshes}
			onCreateItem={({ id }) => ({ id, enabled: true })}
			onItemsChange={(items) => {
				// Has to be worked out before the assignment, since it compares the new list with
				// the former one. A list that was empty already doesn't count as emptied.
				const isEmptied = items.length === 0 && navMeshEditor.configuration.staticMeshes.length > 0;
				navMeshEditor.configuration.staticMeshes = items;
				// Without any meshes there is nothing to walk on. The navigation mesh is cleared, or games would still get the
				// old one.
				isEmptied ? void navMeshEditor.updateNavMesh() : navMeshEditor.forceUpdate();
			}}
		/>
	);
}

export function NavMeshEditorObstacles({ editor, navMeshEditor }: ListProps) {
	return (
		<NavMeshEditorListComponent<NavMeshObstacleMeshEntry>
			title="Obstacle meshes"
			editor={editor}
			items={navMeshEditor.configuration.obstacleMeshes}
			onCreateItem={({ id }) => ({ id, enabled: true, type: "box" })}
			onItemsChange={(items) => {
				navMeshEditor.configuration.obstacleMeshes = items;
				// This also renders the editor again, so no forceUpdate is needed here.
				void navMeshEditor.createDebugObstacles();
			}}
		/>
	);
}

interface NavMeshEditorListProps<T> {
	title: string;
	editor: EditorWindow;
	items: T[];
	onCreateItem(mesh: AbstractMesh): T;
	/**
	 * Gets the complete new list, not just what was added or removed.
	 */
	onItemsChange(items: T[]): void;
}

/**
 * In pixels. The virtualizer's estimate and the style of the rows both use it, so that the
 * computed offsets fit the drawn rows.
 */
const rowHeight = 24;

/** The entries whose mesh is in the open scene. Rows of the scene tree can be dropped on the list. */
function NavMeshEditorListComponent<T extends NavMeshStaticMeshEntry>(props: NavMeshEditorListProps<T>) {
	const { title, editor, items, onCreateItem, onItemsChange } = props;
	const scene: Scene | undefined = editor.layout.preview.scene;
	const [search, setSearch] = useState("");
	/** By id: references to the meshes would keep their scene in memory after another one was opened. */
	const [selected, setSelected] = useState<string[]>([]);
	// Entries whose mesh isn't in the scene get no row, but they stay in the items and are kept by
	// every change made here.
	const meshes = scene ? listMeshes(scene, items) : [];
	const entries = useMemo(() => new Map(items.map((item) => [item.id, item])), [items]);
	const text = search.toLowerCase();
	const shown = meshes.filter(({ name }) => name.toLowerCase().includes(text));
	// Goes by the selection alone, so selected rows that the search hides are removed, too. Both
	// the keyboard and the context menu run it.
	const remove = () => {
		const removed = new Set(selected);
		onItemsChange(items.filter(({ id }) => !removed.has(id)));
	};
	// Also serves as the ref of the list element, which the virtualizer needs for scrolling.
	const list = useKeyboardScope({ remove });
	const virtualizer = useVirtualizer({
		count: shown.length,
		getScrollElement: () => list.current,
		estimateSize: () => rowHeight,
		overscan: 4,
	});

	const zone = useDropZone(graphNodeDragType, (_, ids) => {
		const present = scene && indexMeshes(scene);
		// The set drops repeats: when an empty parent is dropped together with one of its two
		// solid meshes, two meshes are left, not three. Ids that belong to no mesh of the scene
		// yield nothing.
		const dropped = new Set(ids.flatMap((id) => present?.get(id) ?? []).flatMap(getSolidMeshes));
		// Meshes that are listed already keep their entry, and with it whether they are enabled.
		const added = [...dropped].filter(({ id }) => !entries.has(id));
		// This only warns. Whatever else was dropped along with the link is still added below.
		if (scene && ids.some((id) => isSceneLinkNode(findOwn(scene, "transformNodes", "id", id)))) {
			toast.warning("Only the scene's own meshes can be added, none of linked scenes.");
		}
		onItemsChange([...items, ...added.map(onCreateItem)]);
	});
	const click = ({ id }: AbstractMesh, { ctrlKey, metaKey, shiftKey }: SelectionKeys) => {
		const listed = meshes.map((mesh) => mesh.id);
		setSelected(selectByClick(listed, selected, id, { toggle: ctrlKey || metaKey, range: shiftKey }));
	};
	const openMenu = (mesh: AbstractMesh, event: MouseEvent) => {
		const keys = getMenuKeys(event);
		// A plain right click on a selected row keeps the selection, so that the menu acts on all
		// of it. On another row, or with a modifier key, it selects as a click does first.
		if (keys.ctrlKey || keys.metaKey || keys.shiftKey || !selected.includes(mesh.id)) {
			click(mesh, keys);
		}
	};
	const toggle = ({ id }: AbstractMesh) => {
		const item = entries.get(id);
		if (item) {
			// The entry is changed in place, so its other settings stay. The copied array then
			// makes the memoized map be built anew.
			item.enabled = !item.enabled;
			onItemsChange([...items]);
		}
	};

	return (
		<section className="flex flex-col gap-1">
			<div className="flex items-center justify-between gap-2">
				<h3 className="whitespace-normal font-semibold leading-tight">{title}</h3>
				<SearchField label={`Search ${title.toLowerCase()}`} className="w-1/2" value={search} onChange={setSearch} />
			</div>
			<ContextMenu>
				<ContextMenuTrigger asChild>
					<div
						ref={list}
						role="listbox"
						aria-label={title}
						aria-multiselectable
						tabIndex={-1}
						className={cn("h-40 resize-y overflow-y-auto rounded-md border bg-field p-1 outline-none", zone.isOver && "border-ring")}
						{...zone.handlers}
						onContextMenu={(event) => !(event.target as Element).closest('[role="option"]') && event.preventDefault()}
					>
						{meshes.length === 0 && (
							<p className="grid h-full place-content-center whitespace-normal text-center text-muted-foreground">
								Drop meshes of the scene tree here.
							</p>
						)}
						<div className="relative" style={{ height: virtualizer.getTotalSize() }}>
							{virtualizer.getVirtualItems().map(({ index, start }) => {
								const mesh = shown[index]!; // as many as counted
								const isSelected = selected.includes(mesh.id);
								return (
									<div
										key={mesh.uniqueId}
										role="option"
										tabIndex={-1}
										aria-label={mesh.name}
										aria-selected={isSelected}
										className={cn(
											"absolute flex w-full cursor-default items-center gap-1.5 rounded-sm px-1 outline-none",
											isSelected ? "bg-selected" : "hover:bg-accent",
										)}
										style={{ height: rowHeight, transform: `translateY(${start}px)` }}
										onClick={(event) => click(mesh, event)}
										onContextMenu={(event) => openMenu(mesh, event)}
									>
										<button type="button" aria-label={`Use ${mesh.name}`} onClick={() => toggle(mesh)}>
											<Box className={cn("size-4", !entries.get(mesh.id)?.enabled && "opacity-35")} />
										</button>
										<span className="truncate">{mesh.name}</span>
									</div>
								);
							})}
						</div>
					</div>
				</ContextMenuTrigger>
				<ContextMenuContent>
					<MenuGroups
						groups={[[{ text: "Remove", icon: X, isDestructive: true, run: remove }]]}
						report={(error) => tellFailure(editor, error)}
					/>
				</ContextMenuContent>
			</ContextMenu>
		</section>
	);
}
