/*
 * Shows the bar above the cinematic editor: menus for saving and rendering, the file's name, the
 * choice between keys and curves, the zoom and the playback buttons. It keeps no state of its own.
 * What it displays comes from the session's view, and its controls write back through `setView` or
 * call the session, the file or the render dialog.
 */
import type { PlainRecord } from "korvale";
import { ChartSpline, Diamond, Play, Square } from "lucide-react";
import { Button } from "../../../ui/button.tsx";
import { MenuBar } from "../../../ui/menu-bar.tsx";
import { Slider } from "../../../ui/slider.tsx";
import type { AssetFile } from "../../asset-file/asset-file.ts";
import { AssetFileName } from "../../asset-file/asset-file-notes.tsx";
import { openRenderDialog } from "./render/dialog.tsx";
import { saveCinematicAs } from "./save-as.ts";
import type { CinematicSession } from "./session.ts";

/**
 * The first entry is the value kept in the view as `editType`, followed by the button's text and
 * icon. `as const` keeps these values literal, so that `setView` gets one of the two and not just
 * a string.
 */
const editTypes = [
	["keyframes", "Keys", Diamond],
	["curves", "Curves", ChartSpline],
] as const;

export function CinematicEditorToolbar({ session, file }: { session: CinematicSession; file: AssetFile<PlainRecord> }) {
	// `playing` enables Stop and disables Play, or the reverse, so one of the two can be pressed
	// at a time. `timelinesScale` is in pixels per frame: at 0.5, 60 frames take 30 pixels.
	const { editType, timelinesScale, playing } = session.view;
	// Returns a handler instead of opening the dialog, since the menu entries call it while the
	// bar is being drawn.
	const render = (type: "720p" | "1080p" | "4k") => () => openRenderDialog(session, type);
	return (
		<div className="flex h-9 shrink-0 items-center gap-2 border-b px-2">
			<div className="flex min-w-0 flex-1 items-center gap-2">
				<MenuBar
					menus={[
						[
							"File",
							[
								{ text: "Load From File...", disabled: true },
								null,
								{ text: "Save", action: () => file.save() },
								{ text: "Save As...", action: () => saveCinematicAs(session, file) },
							],
						],
						[
							"Render",
							[
								{ text: "Render 720p", action: render("720p") },
								{ text: "Render 1080p", action: render("1080p") },
								{ text: "Render 4K", action: render("4k") },
							],
						],
					]}
				/>
				<AssetFileName file={file} />
			</div>
			<div className="flex gap-1">
				{editTypes.map(([type, text, Icon]) => (
					<Button
						key={type}
						variant={editType === type ? "secondary" : "ghost"}
						aria-pressed={editType === type}
						className="w-32"
						onClick={() => session.setView({ editType: type })}
					>
						<Icon /> {text}
					</Button>
				))}
			</div>
			<div className="flex flex-1 items-center justify-end gap-1">
				<Slider
					aria-label="Zoom"
					title="Zoom"
					className="w-32"
					min={0.1}
					max={5}
					step={0.01}
					value={[timelinesScale]}
					onValueChange={([scale]) => session.setView({ timelinesScale: scale! })}
				/>
				<Button variant="ghost" size="icon" title="Stop" disabled={!playing} onClick={() => session.stop()}>
					<Square className="text-danger" />
				</Button>
				<Button variant="ghost" size="icon" title="Play" disabled={playing} onClick={() => session.play()}>
					<Play className="text-success" />
				</Button>
			</div>
		</div>
	);
}
