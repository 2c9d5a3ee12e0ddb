// The tab for ".ragdoll" files, with a preview in which the character falls. The automatic template is in template/, and doesn't
// need a page.

import { paths } from "desktop-shell/page";
import { PackageOpen } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { isAsset } from "../../../assets/index.ts";
import type { AssetEditorProps } from "../../../assets/kind.ts";
import { listen } from "../../../tools/listen.ts";
import { initializePhysics } from "../../../tools/scene/physics.ts";
import { cn } from "../../../ui/class-names.ts";
import { showAlert } from "../../../ui/dialog.tsx";
import { MenuBar } from "../../../ui/menu-bar.tsx";
import { PanelToolbar } from "../../../ui/panel-toolbar.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { useRedraw } from "../../../ui/use-redraw.ts";
import { AssetFileName, AssetFileProblem } from "../../asset-file/asset-file-notes.tsx";
import { jsonFile } from "../../asset-file/formats.ts";
import { useAssetFile } from "../../asset-file/use-asset-file.ts";
import { assetsDragType, useDropZone } from "../../dragged.ts";
import { useKeyboardScope } from "../../keyboard-scope.ts";
import { tellFailure } from "../../tell-failure.ts";
import { lookForUnsavedWork } from "../../unsaved-work.ts";
import { RagdollEditorInspector } from "./inspector.tsx";
import { RagdollPreview } from "./preview.ts";
import { RagdollSession } from "./session.ts";

export default function RagdollEditor({ editor, absolutePath, tab }: AssetEditorProps) {
	const [session] = useState(() => new RagdollSession(editor));
	const redraw = useRedraw();
	const root = useKeyboardScope({ isOwnStep: () => false });
	const canvas = useRef<HTMLCanvasElement>(null);
	const file = useAssetFile(() => ({
		path: absolutePath,
		format: jsonFile("\t"),
		show: (record) => session.take(record),
		collect: () => session.collect(),
		// With this, every save writes the file, even without an edit: older files don't contain the model's transform yet.
		complete: (record) => record,
		followMoves: (moves) => session.followMoves(moves),
		savedNotice: "Ragdoll saved successfully.",
		tab,
	}));
	useEffect(() => listen(session.onChanged, redraw), [session, redraw]);
	// Edits in this tab have no undo steps, which would trigger this check.
	useEffect(() => listen(session.onChanged, lookForUnsavedWork), [session]);
	useEffect(() => {
		let isClosed = false;
		const showPreview = async () => {
			await initializePhysics(editor);
			if (!isClosed) {
				const preview = await RagdollPreview.create(canvas.current!);
				isClosed ? preview.dispose() : session.show(preview);
			}
		};
		showPreview().catch((error) => tellFailure(editor, error, "The ragdoll can't be shown: "));
		return () => {
			isClosed = true;
			session.close();
		};
	}, [editor, session]);

	const isReady = file.isOpen && !file.problem && !session.isLoading;
	const zone = useDropZone(assetsDragType, (path) => {
		if (!isReady) {
			return; // the file, or the model before, would arrive later and win
		}
		if (isAsset(path, "korvale", "gltf", "model")) {
			return session.chooseModel(path);
		}
		showAlert("Unsupported file type", `"${paths.basename(path)}" is not a 3d model.`);
	});
	return (
		<div ref={root} className="relative flex h-full flex-col" {...zone.handlers}>
			<PanelToolbar aria-label="Ragdoll">
				<MenuBar menus={[["File", [{ text: "Save", action: () => file.save() }]]]} />
				<AssetFileName file={file} />
			</PanelToolbar>
			<AssetFileProblem file={file} />
			{isReady && !session.hasModel && <RagdollEditorEmptyState isOver={zone.isOver} />}
			{/* Mounted from the start, since the engine needs the canvas before the first model is loaded. */}
			<div
				className={cn(
					"min-h-0 flex-1 overflow-y-auto p-2",
					(file.problem || !session.hasModel) && "invisible absolute inset-0 overflow-hidden",
				)}
			>
				<canvas ref={canvas} className="block h-[400px] w-full touch-none rounded-md outline-none" />
				<h2 className="py-2 text-center text-lg font-semibold">Ragdoll Configuration</h2>
				<RagdollEditorInspector editor={editor} session={session} />
			</div>
			<div
				className={cn(
					"absolute inset-0 grid place-content-center justify-items-center gap-2 bg-background/60 backdrop-blur-sm transition-opacity duration-300",
					session.isLoading ? "opacity-100" : "pointer-events-none opacity-0",
				)}
				aria-hidden={!session.isLoading}
			>
				{/* Unmounted when hidden, because its animation would keep the processor busy. */}
				{session.isLoading && <SpinnerUIComponent width={64} color="gray" />}
				Loading scene...
			</div>
		</div>
	);
}

function RagdollEditorEmptyState({ isOver }: { isOver: boolean }) {
	return (
		<div
			className={cn(
				"m-4 flex flex-1 flex-col items-center justify-center gap-4 whitespace-normal rounded-lg border-2 border-dashed p-8 text-center text-muted-foreground",
				isOver && "border-ring bg-accent text-foreground",
			)}
		>
			<PackageOpen className="size-12" />
			No asset assigned. Please drag'n'drop a 3d model file (.korvale, .glb, .fbx, etc.) to get started.
		</div>
	);
}
