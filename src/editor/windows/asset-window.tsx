import { currentWindow } from "desktop-shell/page";
import { FileWarning } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { followMoves } from "../../project/moves/follow.ts";
import { broadcastAssetChange, type MovedAssets, onAssetChangedElsewhere, onAssetsMovedObservable } from "../../tools/asset-broadcasts.ts";
import { redoItem, undoItem } from "../../tools/commands/edit.ts";
import { onConsoleLineObservable } from "../../tools/console-lines.ts";
import { isTextInput } from "../../tools/dom.ts";
import { listen } from "../../tools/listen.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { listUndone } from "../../tools/scene/contents.ts";
import { tellUncaughtErrors } from "../../tools/uncaught-errors.ts";
import { clearUndoRedo, getNextStep, redo, undo } from "../../tools/undoredo.ts";
import { Button } from "../../ui/button.tsx";
import { EmptyState } from "../../ui/empty-state.tsx";
import { MenuBar } from "../../ui/menu-bar.tsx";
import { Toaster } from "../../ui/toaster.tsx";
import { ToolbarComponent } from "../../ui/toolbar.tsx";
import type { AssetFileOptions } from "../asset-file/asset-file.ts";
import { useAssetFile } from "../asset-file/use-asset-file.ts";
import { reportRecovery } from "../crash-recovery.tsx";
import { editText } from "../edit-text.ts";
import { ChoosesFiles } from "../fields/choose-file.tsx";
import { PanelBoundary } from "../layout/panel-boundary.tsx";
import { onEditorMessage } from "../messages.ts";
import { UnsavedDot, useWindowTitle } from "../unsaved-dot.tsx";
import { handleWindowKeys, toMenuRows, type WindowCommand, type WindowMenu } from "./commands.ts";

/*
 * The window for one asset file, around the editor for its kind. It provides title bar, menus, keys, notices and undo history,
 * reads and saves the file, and shows why a file can't be edited. To add such a window, copy ge/.
 */

export interface AssetWindowProps<C extends object> {
	title: string;
	/** The folder of the project followed by "/"; absent for files outside of one. */
	rootUrl: string | undefined;
	file: AssetFileOptions<C>;
	/** Beside "Save", "Undo" and the like: further groups of the "Edit" menu, then whole menus. */
	editCommands?: WindowCommand[][];
	menus?: WindowMenu[];
	/** The editor. It is mounted once the file is open, and again whenever others have changed the file. */
	children: ReactNode;
}

const shownLength = 30;

// Images and graphs need a dark background, whatever the theme of the other windows.
document.documentElement.classList.add("dark");

export function AssetWindow<C extends object>({
	title,
	rootUrl,
	file: options,
	editCommands = [],
	menus = [],
	children,
}: AssetWindowProps<C>) {
	const file = useAssetFile(() => {
		// Files name each other by their paths in the project.
		projectConfiguration.path = rootUrl ? `${rootUrl}project.kvleditor` : null;
		return {
			...options,
			async show(content) {
				const isSame = await options.show(content);
				if (!isSame) {
					// These edits belong to a content that has been replaced.
					clearUndoRedo();
				}
			},
			followMoves(moves) {
				options.followMoves?.(moves);
				followMoves(listUndone(), moves);
			},
		};
	});
	const canEdit = () => file.isOpen && file.problem === null;
	const save: WindowCommand = { id: "save-project", text: "Save", keys: "CommandOrControl+S", isEnabled: canEdit, run: () => file.save() };
	const allMenus: WindowMenu[] = [
		["File", [[save], [{ id: "close-window", text: "Close", run: () => currentWindow.close() }]]],
		["Edit", [historyCommands, ...editCommands]],
		...menus,
	];
	const commands = useRef<WindowCommand[]>([]);
	commands.current = allMenus.flatMap(([, groups]) => groups.flat());
	useCommands(commands);
	// The title distinguishes the windows in the system's list.
	useWindowTitle(file.name);
	useEffect(followOtherWindows, []);
	useEffect(() => listen(onConsoleLineObservable, (line) => broadcastAssetChange("console", file.path, line)), [file]);
	useEffect(tellUncaughtErrors, []);
	useEffect(reportRecovery, []);

	return (
		<main className="flex h-screen flex-col bg-background text-foreground">
			<ToolbarComponent
				title={
					<>
						<span className="truncate">
							{title} <small className="text-muted-foreground">{`(...${file.path.slice(-shownLength)})`}</small>
						</span>
						<UnsavedDot />
					</>
				}
				right={
					<Button className="mr-2" disabled={!canEdit()} onClick={() => file.save()}>
						Save
					</Button>
				}
			>
				<div className="ml-2">
					<MenuBar menus={allMenus.map(([title, groups]) => [title, (focused) => toMenuRows(groups, isTextInput(focused))])} />
				</div>
			</ToolbarComponent>
			<div className="min-h-0 flex-1">
				{file.problem !== null && (
					<EmptyState icon={FileWarning} title={`"${file.name}" can't be edited`}>
						<p role="alert" className="max-w-prose wrap-anywhere">
							{file.problem}
						</p>
					</EmptyState>
				)}
				{canEdit() && (
					<PanelBoundary title={title} onError={console.error}>
						<ChoosesFiles value>{children}</ChoosesFiles>
					</PanelBoundary>
				)}
			</div>
			<Toaster />
		</main>
	);
}

/** Text fields have an undo history of their own, which only the browser knows. */
const hasNoStep = (direction: "undo" | "redo") => (isTyping: boolean) => !isTyping && getNextStep(direction) === undefined;

const historyCommands: WindowCommand[] = [
	{ ...undoItem, isIdle: hasNoStep("undo"), run: () => editText("undo", undo) },
	{ ...redoItem, isIdle: hasNoStep("redo"), run: () => editText("redo", redo) },
];

/** By keys, and from the native menu. */
function useCommands(commands: { readonly current: WindowCommand[] }) {
	useEffect(() => {
		const handleKeys = (event: KeyboardEvent) => handleWindowKeys(commands.current, event);
		document.addEventListener("keydown", handleKeys);
		const stop = onEditorMessage("editor:command", (id) => void commands.current.find((command) => command.id === id)?.run());
		return () => {
			document.removeEventListener("keydown", handleKeys);
			stop();
		};
	}, [commands]);
}

const followOtherWindows = () =>
	onAssetChangedElsewhere((kind, data) => {
		if (kind === "moved") {
			onAssetsMovedObservable.notify(data as MovedAssets); // as this kind of broadcast has it
		}
	});
