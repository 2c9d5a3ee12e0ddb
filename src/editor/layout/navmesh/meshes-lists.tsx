import type { AbstractMesh, Scene } from "korvale";
import { Box, X } from "lucide-react";
import { type MouseEvent, useMemo, useState } from "react";
import { cn } from "../../../ui/class-names.ts";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../../ui/context-menu.tsx";
import { MenuGroups } from "../../../ui/menu-groups.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { SearchField } from "../../../ui/search-field.tsx";
import { graphNodeDragType, useDropZone } from "../../dragged.ts";
import type { EditorWindow } from "../../editor-window.ts";
import { tellFailure } from "../../tell-failure.ts";
import type { NavMeshObstacleMeshEntry, NavMeshStaticMeshEntry } from "./configuration.ts";
import type NavMeshEditor from "./editor.tsx";
import { findMesh, listMeshes } from "./meshes.ts";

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
				navMeshEditor.configuration.staticMeshes = items;
				navMeshEditor.forceUpdate();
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
				void navMeshEditor.createDebugObstacles();
			}}
		/>
	);
}

interface Keys {
	/** Ctrl or the command key: adds to the selection, or takes away. */
	toggle: boolean;
	/** Shift: as far as the one that was selected last. */
	range: boolean;
}

/** What is selected after a click, in the order of selection. The search plays no part in a range. */
export function select<T>(listed: readonly T[], selected: readonly T[], clicked: T, { toggle, range }: Keys): T[] {
	if (toggle) {
		return selected.includes(clicked) ? selected.filter((item) => item !== clicked) : [...selected, clicked];
	}
	const last = selected.at(-1);
	if (!range || last === undefined) {
		return [clicked];
	}
	const [from, to] = [Math.max(0, listed.indexOf(last)), listed.indexOf(clicked)].sort((a, b) => a - b);
	return [...new Set([...selected, ...listed.slice(from, to! + 1)])];
}

interface NavMeshEditorListProps<T> {
	title: string;
	editor: EditorWindow;
	items: T[];
	onCreateItem(mesh: AbstractMesh): T;
	onItemsChange(items: T[]): void;
}

/** Entries whose mesh is in the open scene. Rows of the scene tree are dropped on it. */
function NavMeshEditorListComponent<T extends NavMeshStaticMeshEntry>(props: NavMeshEditorListProps<T>) {
	const { title, editor, items, onCreateItem, onItemsChange } = props;
	const scene: Scene | undefined = editor.layout.preview.scene;
	const [search, setSearch] = useState("");
	const [selected, setSelected] = useState<AbstractMesh[]>([]);
	const meshes = useMemo(() => (scene ? listMeshes(scene, items) : []), [scene, items]);

	const zone = useDropZone(graphNodeDragType, (_, ids) => {
		const known = new Set(items.map(({ id }) => id));
		const added = [...new Set(ids)].flatMap((id) => (scene && !known.has(id) && findMesh(scene, id)) || []);
		onItemsChange([...items, ...added.map(onCreateItem)]);
	});
	const remove = () => onItemsChange(items.filter(({ id }) => !selected.some((mesh) => mesh.id === id)));
	const click = (mesh: AbstractMesh, { ctrlKey, metaKey, shiftKey }: MouseEvent) =>
		setSelected(select(meshes, selected, mesh, { toggle: ctrlKey || metaKey, range: shiftKey }));
	const openMenu = (mesh: AbstractMesh, event: MouseEvent) => {
		if (event.ctrlKey || event.metaKey || event.shiftKey || !selected.includes(mesh)) {
			click(mesh, event);
		}
	};
	const toggle = (mesh: AbstractMesh) => {
		const item = items.find(({ id }) => id === mesh.id);
		if (item) {
			item.enabled = !item.enabled;
			onItemsChange([...items]);
		}
	};

	const text = search.toLowerCase();
	return (
		<section className="flex flex-col gap-1">
			<div className="flex items-center justify-between gap-2">
				<h3 className="truncate font-semibold">{title}</h3>
				<SearchField label={`Search ${title.toLowerCase()}`} className="w-1/2" value={search} onChange={setSearch} />
			</div>
			<ContextMenu>
				<ContextMenuTrigger asChild>
					<div
						role="listbox"
						aria-label={title}
						aria-multiselectable
						tabIndex={-1}
						className={cn("h-40 resize-y overflow-y-auto rounded-md border bg-field p-1 outline-none", zone.isOver && "border-ring")}
						{...zone.handlers}
						onContextMenu={(event) => event.target === event.currentTarget && event.preventDefault()}
					>
						{meshes.length === 0 && (
							<p className="grid h-full place-content-center whitespace-normal text-center text-muted-foreground">
								Drop meshes of the scene tree here.
							</p>
						)}
						{meshes
							.filter(({ name }) => name.toLowerCase().includes(text))
							.map((mesh) => (
								<div
									key={getObjectKey(mesh)}
									role="option"
									tabIndex={-1}
									aria-label={mesh.name}
									aria-selected={selected.includes(mesh)}
									className={cn(
										"flex h-6 cursor-default items-center gap-1.5 rounded-sm px-1 outline-none",
										selected.includes(mesh) ? "bg-selection" : "hover:bg-accent",
									)}
									onClick={(event) => click(mesh, event)}
									onContextMenu={(event) => openMenu(mesh, event)}
								>
									<button type="button" aria-label={`Use ${mesh.name}`} onClick={() => toggle(mesh)}>
										<Box className={cn("size-4", !items.find(({ id }) => id === mesh.id)?.enabled && "opacity-35")} />
									</button>
									<span className="truncate">{mesh.name}</span>
								</div>
							))}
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
