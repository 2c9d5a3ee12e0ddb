/*
 * Shows a scene's animation groups as a searchable list and turns clicks, menu choices and keys
 * into edits of the scene. The scene itself holds the groups and their order, and React state
 * holds just the search text, the selection, the group being renamed and the one whose menu is
 * open. Every render reads the groups from the scene again, so a change to the scene shows after
 * the next render. Removing, merging, playing and marking act on the groups that are both selected
 * and found by the search, while a rename concerns one row.
 */
import type { AnimationGroup, Scene } from "korvale";
import { Minus, Play, Square } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { previewAnimations, stopAnimations } from "../../../../../tools/scene/animation-preview.ts";
import { listOwn } from "../../../../../tools/scene/contents.ts";
import { Button } from "../../../../../ui/button.tsx";
import { cn } from "../../../../../ui/class-names.ts";
import {
	ContextMenu,
	ContextMenuCheckboxItem,
	ContextMenuContent,
	ContextMenuItem,
	ContextMenuSeparator,
	ContextMenuTrigger,
} from "../../../../../ui/context-menu.tsx";
import { showPrompt } from "../../../../../ui/dialog.tsx";
import { getObjectKey } from "../../../../../ui/object-key.ts";
import { RenameInput } from "../../../../../ui/rename-input.tsx";
import { ReorderableList } from "../../../../../ui/reorderable-list.tsx";
import { SearchField } from "../../../../../ui/search-field.tsx";
import { FieldControls, FieldRow } from "../../../../fields/field-row.tsx";
import { Searched } from "../../../../fields/search.ts";
import { EditorInspectorSectionField } from "../../../../fields/section.tsx";
import { useKeyboardScope } from "../../../../keyboard-scope.ts";
import { useAnimationPreviews } from "../../use-animation-previews.ts";
import { leaveOutOfGames, mergeGroups, removeGroups, renameGroup, reorderGroups, selectByClick } from "./edits.ts";

const title = "Animation Groups";

/** All animation groups of a scene, to play, rename, reorder, merge and remove them. */
export function EditorSceneAnimationGroupsInspector({ object: scene }: { object: Scene }) {
	// Called here and not in Groups, so that a redraw also decides again between the list and the
	// text for an empty scene. React doesn't notice changes inside the scene, which is why edits
	// that set no state of their own need this.
	const redraw = useAnimationPreviews();
	return (
		<EditorInspectorSectionField title={title}>
			<Searched label={title}>
				{listOwn(scene, "animationGroups").length > 0 ? <Groups scene={scene} redraw={redraw} /> : "No animation groups"}
			</Searched>
		</EditorInspectorSectionField>
	);
}

/**
 * The handlers close over the search and selection of their render but read the scene when they
 * run. With "walk" and "run" selected and "wa" typed, Remove takes "walk" alone, and "run" is
 * still selected once the search is cleared.
 */
function Groups({ scene, redraw }: { scene: Scene; redraw: () => void }) {
	const [search, setSearch] = useState("");
	const [selected, setSelected] = useState<AnimationGroup[]>([]);
	const [renamed, setRenamed] = useState<AnimationGroup | null>(null);
	// Also decides whether the menu has content: a right click beside the rows leaves this null,
	// and nothing is shown. The menu's checkbox turns this group's flag around and gives the
	// result to all chosen groups, whatever theirs were.
	const [menuGroup, setMenuGroup] = useState<AnimationGroup | null>(null);

	const text = search.toLowerCase();
	const listFound = () => listOwn(scene, "animationGroups").filter(({ name }) => name.toLowerCase().includes(text));
	/** Removed groups stay selected, in case an undo brings them back, and so do those that the search hides. */
	const listChosen = () => listFound().filter((group) => selected.includes(group));
	const playSelected = () => {
		// Has to come before the preview, or it would stop the groups that were just started.
		stopAnimations(scene);
		previewAnimations(listChosen());
	};
	const remove = () => {
		removeGroups(scene, listChosen());
		redraw();
	};
	// The returned ref goes on the list box, which ties the removal by keyboard to the list. Its
	// tabIndex of -1 lets the box take focus without being a tab stop.
	const list = useKeyboardScope({ remove });
	const merge = async () => {
		const name = await showPrompt("Merge Animation Groups", "Enter a name for the merged animation group", "Merged Animation Group");
		// An empty or cancelled name merges nothing, and the scene may have been disposed of while
		// the prompt was open. The chosen groups are listed after the wait, so one that was
		// removed meanwhile isn't merged.
		if (name && !scene.isDisposed) {
			setSelected([mergeGroups(scene, name, listChosen())]);
		}
	};
	// A range is measured in the found groups, so it can't take in rows that the search hides. The
	// whole selection is passed on, hidden groups included, for Ctrl and Shift to build on.
	const click = (group: AnimationGroup, { ctrlKey, metaKey, shiftKey }: MouseEvent) =>
		setSelected(selectByClick(listFound(), selected, group, { toggle: ctrlKey || metaKey, range: shiftKey }));
	const openMenu = (group: AnimationGroup) => {
		setMenuGroup(group);
		if (!selected.includes(group)) {
			// The menu is about the selected groups.
			setSelected([group]);
		}
	};
	const endRename = (group: AnimationGroup, name: string | null) => {
		setRenamed(null);
		// Null ends the input without an edit, so no undo step is made for it.
		if (name !== null) {
			renameGroup(group, name);
		}
	};

	return (
		<>
			<SearchField label="Search animation groups" value={search} onChange={setSearch} />
			<FieldRow label="Actions">
				<FieldControls>
					<Button variant="ghost" size="icon-sm" aria-label="Remove selected groups" disabled={listChosen().length === 0} onClick={remove}>
						<Minus />
					</Button>
					<Button variant="ghost" size="icon-sm" aria-label="Play selected groups" onClick={playSelected}>
						<Play />
					</Button>
				</FieldControls>
			</FieldRow>
			<ContextMenu onOpenChange={(isOpen) => !isOpen && setMenuGroup(null)}>
				<ContextMenuTrigger asChild>
					<div
						ref={list}
						role="listbox"
						aria-label={title}
						aria-multiselectable
						tabIndex={-1}
						className="max-h-96 overflow-y-auto outline-none"
					>
						<ReorderableList
							items={listFound()}
							getKey={getObjectKey}
							onReorder={(order) => {
								// The order covers the found groups alone. It is written into the
								// scene's own array, which React can't see, hence the redraw.
								reorderGroups(scene, order);
								redraw();
							}}
							renderItem={(group) => (
								<div
									role="option"
									tabIndex={-1}
									aria-label={group.name}
									aria-selected={selected.includes(group)}
									className={cn(
										"flex h-6 items-center gap-1 rounded-sm pr-1 outline-none",
										selected.includes(group) ? "bg-selected" : "hover:bg-accent",
										group.doNotSerialize && "text-foreground/35 line-through",
									)}
									onClick={(event) => click(group, event)}
									onDoubleClick={() => setRenamed(group)}
									onContextMenu={() => openMenu(group)}
								>
									<PlayButton scene={scene} group={group} />
									{renamed === group ? (
										<RenameInput name={group.name} isActive onEnd={(name) => endRename(group, name)} />
									) : (
										<span className="truncate">{group.name}</span>
									)}
								</div>
							)}
						/>
					</div>
				</ContextMenuTrigger>
				{menuGroup && (
					<ContextMenuContent>
						<ContextMenuItem onClick={merge}>Merge...</ContextMenuItem>
						<ContextMenuSeparator />
						<ContextMenuCheckboxItem
							checked={menuGroup.doNotSerialize}
							onClick={() => leaveOutOfGames(listChosen(), !menuGroup.doNotSerialize)}
						>
							Do not serialize
						</ContextMenuCheckboxItem>
						<ContextMenuSeparator />
						<ContextMenuItem className="text-danger" onClick={remove}>
							Remove
						</ContextMenuItem>
					</ContextMenuContent>
				)}
			</ContextMenu>
		</>
	);
}

/**
 * A click also reaches the row and selects the group, but a double click is held back: otherwise
 * two quick clicks on the button would open the row's rename input.
 */
function PlayButton({ scene, group }: { scene: Scene; group: AnimationGroup }) {
	const { isPlaying } = group;
	return (
		<button
			type="button"
			aria-label={isPlaying ? "Stop" : "Play"}
			className="grid size-6 shrink-0 place-content-center rounded-sm hover:bg-accent"
			onClick={() => (isPlaying ? stopAnimations(scene, [group]) : previewAnimations([group]))}
			onDoubleClick={(event) => event.stopPropagation()}
		>
			{isPlaying ? <Square className="size-3.5 fill-current" /> : <Play className="size-3.5" />}
		</button>
	);
}
