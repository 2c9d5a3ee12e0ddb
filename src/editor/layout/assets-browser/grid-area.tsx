/*
 * Surrounds the grid and handles what concerns it as a whole: select-all, drops and the keys that
 * open or rename. Cells and grid see events first and stop those they have dealt with, so only the
 * rest bubbles up to here. The browser component holds the selection and the renamed path, which
 * are read afresh on each event.
 */
import { FolderX } from "lucide-react";
import { type DragEvent, type KeyboardEvent, type Ref, useEffect, useRef } from "react";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { isDarwin } from "../../../tools/os.ts";
import { EmptyState } from "../../../ui/empty-state.tsx";
import { explainForeignDrop, graphNodeDragType, readDragged } from "../../dragged.ts";
import { tellFailure } from "../../tell-failure.ts";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";
import { AssetsContextMenu } from "./context-menu.tsx";
import { AssetGrid, type AssetGridHandle, isOfGrid } from "./grid.tsx";
import { dropSystemFiles } from "./work/bring-in.tsx";
import { exportRows } from "./work/export-rows.ts";

/** Where the cells are: takes what is dropped from the system, the keys and the right click. */
export function GridArea({ browser, folder, ref }: { browser: EditorAssetsBrowser; folder: string; ref: Ref<AssetGridHandle> }) {
	const area = useRef<HTMLDivElement>(null);
	useEffect(() => {
		// Listens on the document, since hovering over the area is enough and the focus may be
		// elsewhere. Text inputs keep their own select-all.
		const selectAll = (event: globalThis.KeyboardEvent) => {
			const isAsked = event.key.toLowerCase() === "a" && (event.ctrlKey || event.metaKey);
			if (isAsked && area.current!.matches(":hover, :focus-within") && !isDomTextInputFocused()) {
				event.preventDefault();
				browser.selectAll();
			}
		};
		document.addEventListener("keydown", selectAll);
		return () => document.removeEventListener("keydown", selectAll);
	}, [browser]);

	const acceptDrag = (event: DragEvent) => {
		// Accepts each drag that bubbles up, even one that isn't highlighted, so that `drop` gets
		// to explain it. Cells depend on this as well, having no such handler themselves.
		event.preventDefault();
		const { types } = event.dataTransfer;
		// A drag that offers other types beside "Files" gets no highlight.
		const areFiles = types.length === 1 && types[0] === "Files";
		event.currentTarget.toggleAttribute("data-drag-over", areFiles || types.includes(graphNodeDragType));
	};
	const drop = (event: DragEvent) => {
		event.preventDefault();
		event.currentTarget.removeAttribute("data-drag-over");
		// Files from the system end here; what follows is for drags from within the editor.
		if (event.dataTransfer.files.length > 0) {
			void dropSystemFiles(browser, event.dataTransfer.files);
			return;
		}
		explainForeignDrop(event);
		if (browser.props.editor.state.enableExperimentalFeatures) {
			exportRows(browser, readDragged(event, graphNodeDragType)).catch((error) => tellFailure(browser.props.editor, error));
		}
	};
	const renameOrOpen = (event: KeyboardEvent) => {
		// With several selected, the keys mean the last one.
		const path = browser.state.selectedKeys.at(-1);
		// A held key must not open again and again, and while a name is typed, Enter belongs to
		// its input.
		if (!path || event.repeat || browser.state.renamedPath !== null) {
			return;
		}
		const { key, metaKey } = event;
		// On macOS, Cmd+Down opens and Enter renames; elsewhere these are Enter and F2. The grid
		// leaves arrows with Cmd alone, so they arrive here.
		const opens = isDarwin() ? key === "ArrowDown" && metaKey : key === "Enter";
		if (opens && isOfGrid(event)) {
			browser.focusGrid(); // the cell may be about to go
			void browser.open(path, browser.isFolder(path));
		} else if (key === (isDarwin() ? "Enter" : "F2")) {
			browser.startRenaming(path);
		} else {
			return;
		}
		// Reached only if the key was used; others went back above and keep their default.
		event.preventDefault();
		event.stopPropagation();
	};
	const { failure } = browser.state;
	return (
		<AssetsContextMenu browser={browser}>
			<div
				ref={area}
				className="min-h-0 flex-1 transition-colors data-[drag-over]:bg-foreground/10"
				onKeyDown={renameOrOpen}
				onDragOver={acceptDrag}
				onDragLeave={({ currentTarget }) => currentTarget.removeAttribute("data-drag-over")}
				onDrop={drop}
			>
				{failure ? (
					<EmptyState icon={FolderX} title="This folder can't be shown">
						<p>{failure}</p>
					</EmptyState>
				) : (
					<AssetGrid ref={ref} browser={browser} folder={folder} entries={browser.getShownFiles()} />
				)}
			</div>
		</AssetsContextMenu>
	);
}
