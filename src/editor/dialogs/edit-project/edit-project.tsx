/*
 * Shows the dialog for project settings, which are edited live in the editor's state. A copy of
 * the settings is taken when the dialog opens: cancelling writes it back, while saving keeps the
 * state and stores it. Saving goes on after the dialog has closed, so its outcome is told by
 * toasts and the console panel.
 */
import { useEffect, useRef } from "react";
import { checkProjectCachedCompressedTextures } from "../../../project/compressed-textures.ts";
import { type ProjectSettings, pickProjectSettings } from "../../../project/project-settings.ts";
import { saveProjectConfiguration } from "../../../project/save/project-file.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { Button } from "../../../ui/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "../../../ui/dialog.tsx";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../../ui/tabs.tsx";
import { toast } from "../../../ui/toaster.tsx";
import type { Editor } from "../../main.tsx";
import { lookForUnsavedWork } from "../../unsaved-work.ts";
import { EditorEditProjectPluginComponent } from "./plugins.tsx";
import { EditorEditProjectTextureComponent } from "./textures.tsx";

/** What the project file holds beside the scene. The tabs write into the editor's state, which every save of the project stores. */
export function EditorEditProjectComponent({ editor, open, onClose }: { editor: Editor; open: boolean; onClose: () => void }) {
	// A ref, not state, since changing it needn't draw the dialog again.
	const before = useRef<ProjectSettings>(null);
	useEffect(() => {
		// Runs when the dialog opens or closes, not on each edit, so it holds the settings from
		// before the first change.
		before.current = open ? pickProjectSettings(editor.state) : null;
	}, [open, editor]);
	const cancel = () => {
		// Closing the dialog in another way, such as with Escape, also comes here through
		// onOpenChange and discards the edits.
		editor.setState(before.current);
		onClose();
	};
	return (
		<Dialog open={open} onOpenChange={(isOpen: boolean) => !isOpen && cancel()}>
			<DialogContent className="max-w-[min(40rem,95vw)]">
				<DialogHeader>
					<DialogTitle>Edit Project</DialogTitle>
				</DialogHeader>
				<Tabs defaultValue="editor">
					<TabsList>
						<TabsTrigger value="editor">Editor</TabsTrigger>
						<TabsTrigger value="plugins">Plugins</TabsTrigger>
					</TabsList>
					<TabsContent value="editor">
						<EditorEditProjectTextureComponent editor={editor} />
					</TabsContent>
					<TabsContent value="plugins">
						<EditorEditProjectPluginComponent editor={editor} />
					</TabsContent>
				</Tabs>
				<DialogFooter>
					<Button variant="secondary" onClick={cancel}>
						Cancel
					</Button>
					<Button
						onClick={() => {
							// Not awaited, so the dialog closes at once even if writing the file
							// takes long.
							void save(editor);
							onClose();
						}}
					>
						Save
					</Button>
				</DialogFooter>
			</DialogContent>
		</Dialog>
	);
}

async function save(editor: Editor) {
	// Set before anything is written, so the shared configuration follows the state even when
	// there is no project path or the write fails.
	projectConfiguration.compressedTexturesEnabled = editor.state.compressedTexturesEnabled;
	try {
		if (editor.state.projectPath) {
			await saveProjectConfiguration(editor);
			// Comes after the write, so that the look for unsaved work finds the file as it is
			// now.
			lookForUnsavedWork();
		}
		// Without an edited scene path, this is the project's own window.
		if (editor.props.editedScenePath === undefined) {
			toast.success("Project preferences saved");
		} else {
			toast.info("These settings only apply to this window. Only the project's own window saves them.");
		}
		// Awaited within the try, so that a failure of this check is also caught and reported.
		await checkProjectCachedCompressedTextures(editor);
	} catch (error) {
		const reason = reasonOf(error);
		// The reason goes to both places: the console panel keeps it after the toast has gone.
		editor.layout.console.error(`Failed to save the project's preferences: ${reason}`);
		toast.error("The project's preferences could not be saved", { description: reason });
	}
}
