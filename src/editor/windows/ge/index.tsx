/*
 * Renders the window for one menu file around a single `Design`, which holds the controls and the
 * selection. `AssetWindow` gets the file options through which the menu is loaded and collected,
 * while the toolbar, outline, view and inspector all work on that same design. Undo steps, the
 * clipboard and the window's focus reach it through effects.
 */
import { useEffect, useMemo } from "react";
import { listen } from "../../../tools/listen.ts";
import { onEditedObservable } from "../../../tools/undoredo.ts";
import { Button } from "../../../ui/button.tsx";
import { PanelToolbar } from "../../../ui/panel-toolbar.tsx";
import { ResizableHandle, ResizablePanel, ResizablePanelGroup } from "../../../ui/resizable.tsx";
import { AssetWindow } from "../asset-window.tsx";
import { listenToClipboard } from "../clipboard.ts";
import { EditMenu } from "../edit-menu.tsx";
import { getCopied, getEditCommands, getMenus } from "./commands.ts";
import { Design } from "./design.ts";
import { DesignCanvas } from "./design-canvas.ts";
import { Inspector } from "./inspector.tsx";
import { newControls } from "./new-controls.ts";
import { Outline } from "./outline.tsx";
import { addControl } from "./tree-edits.ts";
import { DesignView } from "./view.tsx";

/** Lays out the menus and displays that lie over a scene. */
export default function GuiEditorWindow({ filePath, projectPath }: { filePath: string; projectPath: string }) {
	// Made once per mount: a new design at each render would lose the loaded controls and the
	// selection.
	const { design, canvas } = useMemo(() => {
		const design = new Design();
		return { design, canvas: new DesignCanvas(design) };
	}, []);
	// An undo can take a selected control out of the menu; `refresh` drops it from the selection
	// before it tells the panels and repaints.
	useEffect(() => listen(onEditedObservable, () => design.refresh()), [design]);
	useEffect(() => listenToClipboard(getCopied(design)), [design]);
	useEffect(() => {
		// One function for both calls, since `removeEventListener` only removes the very listener
		// that was added.
		const reload = () => design.reloadImages();
		window.addEventListener("focus", reload);
		return () => window.removeEventListener("focus", reload);
	}, [design]);
	// The window and both edit menus share these, so the outline and the view offer the same
	// commands.
	const editCommands = getEditCommands(design);
	return (
		<AssetWindow
			title="GUI Editor"
			rootUrl={`${projectPath}/`}
			file={design.getFileOptions(filePath)}
			editCommands={editCommands}
			menus={getMenus(design, canvas)}
		>
			<ResizablePanelGroup orientation="horizontal">
				<ResizablePanel defaultSize="18%" minSize="12%" className="flex flex-col bg-card">
					<NewControls design={design} />
					<div className="min-h-0 flex-1">
						<EditMenu commands={editCommands}>
							<Outline design={design} />
						</EditMenu>
					</div>
				</ResizablePanel>
				<ResizableHandle />
				<ResizablePanel minSize="30%">
					<EditMenu commands={editCommands}>
						<DesignView design={design} canvas={canvas} />
					</EditMenu>
				</ResizablePanel>
				<ResizableHandle />
				<ResizablePanel defaultSize="24%" minSize="18%" className="bg-card">
					<Inspector design={design} />
				</ResizablePanel>
			</ResizablePanelGroup>
		</AssetWindow>
	);
}

/**
 * The class name serves as the key, so no two entries of `newControls` may share one.
 */
function NewControls({ design }: { design: Design }) {
	return (
		<PanelToolbar aria-label="New controls" className="justify-between gap-0">
			{newControls.map(({ icon: Icon, record }) => (
				<Button
					key={record["className"]}
					variant="ghost"
					size="icon"
					className="min-w-0 flex-1"
					aria-label={`Add ${record["className"]}`}
					onClick={() => addControl(design, record)}
				>
					<Icon className="size-4" />
				</Button>
			))}
		</PanelToolbar>
	);
}
