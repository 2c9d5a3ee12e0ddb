import { currentWindow } from "desktop-shell/page";
import { FileOutput } from "lucide-react";
import { Component, createRef } from "react";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { Progress } from "../../ui/progress.tsx";
import { GridSpinner } from "../../ui/spinner.tsx";
import { toast } from "../../ui/toaster.tsx";
import { showExportSceneProgressDialog } from "../progress.tsx";
import type { ExportOptions } from "./export.ts";

/** The content of the notice during an export. The system's task bar shows the same progress. */
class EditorExportProjectProgressComponent extends Component<object, { progress: number }> {
	override state = { progress: 0 };

	/** Adds to the bar, which is full at 100. */
	step(amount: number): void {
		const progress = this.state.progress + amount;
		this.setState({ progress });
		currentWindow.setProgress(Math.min(0.99, progress / 100));
	}

	override componentWillUnmount() {
		currentWindow.setProgress(1);
	}

	override render() {
		return (
			<div className="flex w-full items-center gap-4">
				<GridSpinner />
				<div className="flex flex-1 flex-col gap-2">
					<span className="flex items-center gap-2">
						<FileOutput className="size-4" /> Exporting...
					</span>
					<Progress value={this.state.progress} />
				</div>
			</div>
		);
	}
}

/** The progress of an export: a notice, and a dialog unless the user continues working. */
export async function showExportProgress(editor: EditorWindow, { noDialog, noProgress }: ExportOptions) {
	const body = createRef<EditorExportProjectProgressComponent>();
	const notice = noProgress
		? undefined
		: toast(<EditorExportProjectProgressComponent ref={body} />, { duration: Number.POSITIVE_INFINITY, dismissible: false });
	const dialog = noDialog ? undefined : await showExportSceneProgressDialog(editor, "Exporting scene");
	let shown = 0;
	return {
		/** `done`: the share of the work, from 0 to 1. */
		show(done: number) {
			const amount = done * 100 - shown;
			// Thousands of files are drawn as a few steps.
			if (amount >= 1) {
				shown += amount;
				body.current?.step(amount);
				dialog?.step(amount);
			}
		},
		end() {
			dialog?.dispose();
			if (notice !== undefined) {
				toast.dismiss(notice);
			}
		},
	};
}
