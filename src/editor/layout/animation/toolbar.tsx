/*
 * Draws the menus, the zoom slider and the playback buttons of the animation panel. Their actions
 * go to the animation editor, which holds the time, the scale and the playback, or to the
 * functions for files and keys. Without an object, both menus and Play are disabled; without
 * canAdd, only the entries that add something are, so an export stays possible.
 */
import { Play, Square } from "lucide-react";
import { Button } from "../../../ui/button.tsx";
import { Menubar, MenubarContent, MenubarItem, MenubarMenu, MenubarSeparator, MenubarTrigger } from "../../../ui/menubar.tsx";
import { PanelToolbar } from "../../../ui/panel-toolbar.tsx";
import { Slider } from "../../../ui/slider.tsx";
import { type AnimatedObject, addKeys } from "../../edits/animation-tracks.ts";
import { toWholeFrame } from "../../timeline/frames.ts";
import type { EditorAnimation } from "./animation.tsx";
import { exportAnimationsAs, importAnimationsFrom } from "./files.ts";

interface ToolbarProps {
	animationEditor: EditorAnimation;
	animatable: AnimatedObject | null;
	playing: boolean;
	scale: number;
	canAdd: boolean;
}

export function EditorAnimationToolbar({ animationEditor, animatable, playing, scale, canAdd }: ToolbarProps) {
	const { editor } = animationEditor.props;
	const importTracks = async () => {
		// The import gives false after a cancelled dialog or a failure, and the time then stays
		// where it is.
		if (animatable && (await importAnimationsFrom(editor, animatable))) {
			animationEditor.setCurrentTime(0);
		}
	};
	// The slider deals in lists, hence the single value in brackets. Its range is in pixels per
	// frame: 60 frames take 60 pixels at 1 and 1200 at 20.
	return (
		<PanelToolbar aria-label="Animations">
			<Menubar>
				<MenubarMenu>
					<MenubarTrigger disabled={!animatable} className="disabled:opacity-45">
						File
					</MenubarTrigger>
					<MenubarContent>
						<MenubarItem disabled={!canAdd} onSelect={importTracks}>
							Load Animations From...
						</MenubarItem>
						<MenubarSeparator />
						<MenubarItem onSelect={() => exportAnimationsAs(editor, animatable)}>Save Animations As...</MenubarItem>
					</MenubarContent>
				</MenubarMenu>
				<MenubarMenu>
					<MenubarTrigger disabled={!animatable} className="disabled:opacity-45">
						Edit
					</MenubarTrigger>
					<MenubarContent>
						<MenubarItem
							disabled={!canAdd}
							onSelect={() => {
								// Read once, so that the whole frame and the exact time passed
								// along belong to the same moment, even during playback.
								const { currentTime } = animationEditor;
								animatable && addKeys(animatable, animatable.animations, toWholeFrame(currentTime), currentTime);
							}}
						>
							Add Key Frames At Current Time
						</MenubarItem>
					</MenubarContent>
				</MenubarMenu>
			</Menubar>
			<div className="grow" />
			<Slider
				aria-label="Zoom"
				title="Zoom"
				className="w-40"
				min={1}
				max={20}
				step={0.01}
				value={[scale]}
				onValueChange={([scale]) => animationEditor.setState({ scale: scale! })}
			/>
			<Button variant="ghost" size="icon" title="Stop Animations" disabled={!playing} onClick={() => animationEditor.stop()}>
				<Square className="text-danger" />
			</Button>
			<Button variant="ghost" size="icon" title="Play Animations" disabled={!animatable || playing} onClick={() => animationEditor.play()}>
				<Play className="text-success" />
			</Button>
		</PanelToolbar>
	);
}
