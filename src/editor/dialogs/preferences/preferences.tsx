/*
 * Shows the user's preferences: the theme, the control of the editor camera and the experimental
 * features. There is no button to apply them, since each section changes the running editor and
 * stores the new value in the same handler. The sections don't depend on each other. The theme
 * lives in a class of the document, the camera settings in the camera object and the experimental
 * flag in the editor's state.
 */
import { type ReactNode, useId, useState } from "react";
import { trySetExperimentalFeaturesEnabledInLocalStorage, trySetThemeInLocalStorage } from "../../../tools/local-storage.ts";
import { Button } from "../../../ui/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "../../../ui/dialog.tsx";
import { Label } from "../../../ui/label.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../ui/select.tsx";
import { Separator } from "../../../ui/separator.tsx";
import { Switch } from "../../../ui/switch.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../ui/tooltip.tsx";
import { FlightKeyFields } from "../../fields/flight-keys.tsx";
import { EditorInspectorNumberField } from "../../fields/number.tsx";
import type { Editor } from "../../main.tsx";
import type { EditorCamera } from "../../nodes/camera.ts";

interface EditorEditPreferencesProps {
	editor: Editor;
	open: boolean;
	onClose: () => void;
}

/** Settings of the user for all projects. Every change applies and is stored at once. */
export function EditorEditPreferencesComponent({ editor, open, onClose }: EditorEditPreferencesProps) {
	// The layout or its preview may not exist yet, and then the camera section is left out.
	const camera = editor.layout?.preview?.camera;
	return (
		<Dialog open={open}>
			<DialogContent className="max-w-lg" showCloseButton={false}>
				<DialogHeader>
					<DialogTitle>Edit Preferences</DialogTitle>
				</DialogHeader>
				<div className="flex flex-col gap-4">
					<ThemePreference />
					<Separator />
					{camera && (
						<>
							<CameraPreferences editor={editor} camera={camera} />
							<Separator />
						</>
					)}
					<ExperimentalPreference editor={editor} />
				</div>
				<DialogFooter>
					<Button variant="secondary" onClick={onClose}>
						Close
					</Button>
				</DialogFooter>
			</DialogContent>
		</Dialog>
	);
}

function Preference({ title, children }: { title: string; children: ReactNode }) {
	return (
		<section aria-label={title} className="flex flex-col gap-2">
			<div className="font-medium">{title}</div>
			{children}
		</section>
	);
}

function ThemePreference() {
	// The starting value comes from the class on the document, so the choice matches what is on
	// the screen.
	const [theme, setTheme] = useState(() => (document.documentElement.classList.contains("dark") ? "dark" : "light"));
	const choose = (chosen: string) => {
		// Narrows the string of the select to the two known themes; anything other than "light"
		// counts as dark.
		const next = chosen === "light" ? "light" : "dark";
		setTheme(next);
		// The second argument sets the class explicitly, so choosing the same theme twice doesn't
		// flip it.
		document.documentElement.classList.toggle("dark", next === "dark");
		trySetThemeInLocalStorage(next);
	};
	return (
		<Preference title="Theme">
			<Select value={theme} onValueChange={choose}>
				<SelectTrigger aria-label="Theme">
					<SelectValue />
				</SelectTrigger>
				<SelectContent>
					<SelectItem value="light">Light</SelectItem>
					<SelectItem value="dark">Dark</SelectItem>
				</SelectContent>
			</Select>
		</Preference>
	);
}

function CameraPreferences({ editor, camera }: { editor: Editor; camera: EditorCamera }) {
	// The fields below change the camera object itself, and this then writes its settings. An
	// error is caught and told in the editor's console, so the camera keeps the new values for now
	// even if they could not be stored.
	const save = () => {
		try {
			camera.saveToPreferences();
		} catch (error) {
			const { console } = editor.layout;
			console.error("Failed to write editor's camera controls configuration.");
			if (error instanceof Error && error.message) {
				console.error(error.message);
			}
		}
	};
	return (
		<Preference title="Editor camera control">
			{/* Rows of panels are inset: here they line up with all else. */}
			<div className="-mx-1 flex flex-col gap-2">
				<FlightKeyFields camera={camera} onChange={save} />
				<EditorInspectorNumberField
					label="Pan Sensitivity"
					object={camera}
					property="panSensitivityMultiplier"
					isAside
					min={0.1}
					max={50}
					step={0.5}
					follow={save}
				/>
			</div>
		</Preference>
	);
}

function ExperimentalPreference({ editor }: { editor: Editor }) {
	const id = useId();
	const change = (enabled: boolean) => {
		// Turning the features off also closes the assistant. Turning them on leaves it as it was.
		const assistantOpen = enabled && editor.state.assistantOpen;
		// The menu and the panels are refreshed in the callback, which React runs once the new
		// state is in place. Refreshed earlier, they could still read the old flag.
		editor.setState({ enableExperimentalFeatures: enabled, assistantOpen }, () => {
			editor.updateMenu();
			const { graph, assets, preview, inspector, animations } = editor.layout;
			void graph.refresh();
			void assets.refresh();
			preview.forceUpdate();
			inspector.forceUpdate();
			animations.refresh();
			editor.layout.removeLayoutTab("marketplace");
		});
		trySetExperimentalFeaturesEnabledInLocalStorage(enabled);
	};
	return (
		<Preference title="Experimental features">
			<Tooltip>
				<TooltipTrigger asChild>
					<div className="flex items-center justify-between gap-4">
						<Label htmlFor={id}>Enable experimental features</Label>
						<Switch id={id} checked={editor.state.enableExperimentalFeatures} onCheckedChange={change} />
					</div>
				</TooltipTrigger>
				<TooltipContent>Animations, the AI assistant, new cinematics and ragdolls, exports of nodes and scenes</TooltipContent>
			</Tooltip>
		</Preference>
	);
}
