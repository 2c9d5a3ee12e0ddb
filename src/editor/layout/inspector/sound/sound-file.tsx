import { SoundState } from "korvale";
import { Play, Square } from "lucide-react";
import { useEffect } from "react";
import { isAsset } from "../../../../assets/index.ts";
import type { SoundNode } from "../../../../kinds/sound/sound-node.ts";
import { onGizmoNodeChangedObservable, onSelectedAssetChanged } from "../../../../tools/observables.ts";
import { getAssetPath } from "../../../../tools/project-configuration.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import { onRedoObservable, onUndoObservable } from "../../../../tools/undoredo.ts";
import { Button } from "../../../../ui/button.tsx";
import { cn } from "../../../../ui/class-names.ts";
import { toast } from "../../../../ui/toaster.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { assetsDragType, useDropZone } from "../../../dragged.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { tellFollowers } from "../../../edits/edit.ts";
import { Searched } from "../../../fields/search.ts";

/** Sounds that the user plays with the button in this panel. */
const started = new Set<SoundNode>();

/** The file of a sound: it can be replaced by a drop, shown in the assets browser by a click, and played by a button. */
export function SoundFile({ editor, object: node }: { editor: EditorWindow; object: SoundNode }) {
	const redraw = useRedraw();
	useEffect(() => {
		// Sounds played by a game or a script aren't stopped.
		const end = () => {
			if (started.delete(node)) {
				node.stop();
				redraw();
			}
		};
		const moved = onGizmoNodeChangedObservable.add((moved) => moved === node && end());
		const undone = onUndoObservable.add(end);
		const redone = onRedoObservable.add(end);
		return () => {
			onGizmoNodeChangedObservable.remove(moved);
			onUndoObservable.remove(undone);
			onRedoObservable.remove(redone);
			// After a rebuild, for instance because of another active camera, the inspector still shows the sound.
			if (editor.layout.inspector.state.editedObject !== node) {
				end();
			}
		};
	}, [editor, node, redraw]);
	const zone = useDropZone(assetsDragType, async (path) => {
		if (!isAsset(path, "sound", "ogg")) {
			return;
		}
		try {
			await node.setSoundAbsolutePath(path);
		} catch (error) {
			const reason = reasonOf(error);
			editor.layout.console.error(`The sound can't be loaded: ${reason}`);
			toast.error("The sound can't be loaded", { description: reason });
		}
		// The settings come and go with the sound.
		tellFollowers(node);
	});
	const { soundRelativePath: path, sound } = node;
	const isPlaying = sound?.state === SoundState.Started;
	const toggle = () => {
		if (isPlaying) {
			node.stop();
		} else {
			node.play({ loop: true });
			started.add(node);
		}
		redraw();
	};
	return (
		<Searched label="Sound file Play Stop">
			<div
				{...zone.handlers}
				className={cn(
					"flex min-h-16 flex-col items-center justify-center gap-1 rounded-md border border-dashed p-2 text-center",
					zone.isOver && "border-primary bg-accent",
				)}
			>
				{path ? (
					<button type="button" className="hover:underline" onClick={() => onSelectedAssetChanged.notify(getAssetPath(path)!)}>
						{path}
					</button>
				) : (
					"No Sound file assigned yet."
				)}
				{!sound && <span className="text-muted-foreground">Drag'n'drop a Sound file here from the Assets Browser.</span>}
			</div>
			{sound && (
				<Button variant={isPlaying ? "default" : "secondary"} onClick={toggle}>
					{isPlaying ? <Square className="fill-current" /> : <Play className="fill-current" />} {isPlaying ? "Stop" : "Play"}
				</Button>
			)}
			{sound && <p className="text-muted-foreground">In the game, a film or a script starts it: getPlacedSound(this.node)?.play()</p>}
		</Searched>
	);
}
