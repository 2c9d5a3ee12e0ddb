/*
 * Leads the user through a generation in three steps: options, run and result. The options object
 * belongs to the class instance; the first step writes into it and the run gets the same object.
 * "Next" creates a new cancellation token and shows the run, which starts by being mounted and
 * later hands its outcome to onDone. "Stop" only cancels the token, and the result appears once
 * the run has come to its end.
 */
import { CancellationToken } from "korvale-editor-cli";
import { Component, useEffect, useState } from "react";
import { hasUnsavedEdits } from "../../../tools/undoredo.ts";
import { Button } from "../../../ui/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "../../../ui/dialog.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import type { Editor } from "../../main.tsx";
import { listUnsavedAssets } from "../../unsaved-work.ts";
import { EditorGenerateCompleteComponent, type GenerateOutcome } from "./complete.tsx";
import { EditorGenerateOptionsComponent, type GenerateOptions } from "./options.tsx";
import { EditorGenerateComponent } from "./run.tsx";

/** Long enough for the dialog to be gone from the screen. */
const closingTime = 300;

interface GenerateProjectProps {
	editor: Editor;
	open: boolean;
	onClose: () => void;
}

interface GenerateProjectState {
	step: "options" | "generation" | "complete";
	/**
	 * Null until the first run. It is kept after the run, because the result step reads from it
	 * whether the run was canceled.
	 */
	cancellationToken: CancellationToken | null;
	outcome: GenerateOutcome;
}

/** Makes the files of the project's game, for a web server. Only its own buttons close it. */
export class EditorGenerateProjectComponent extends Component<GenerateProjectProps, GenerateProjectState> {
	override state: GenerateProjectState = { step: "options", cancellationToken: null, outcome: { failures: [] } };

	/** Kept until the window closes. */
	private readonly _options: GenerateOptions = { optimize: true, mergeGeometries: false, mergeDecals: false, uploadToS3: false };

	override render() {
		const { step, cancellationToken, outcome } = this.state;
		return (
			<Dialog open={this.props.open}>
				<DialogContent showCloseButton={false} className="w-[32rem] max-w-[95vw]">
					<DialogHeader>
						<DialogTitle className={step === "complete" ? "sr-only" : undefined}>Generate Project</DialogTitle>
					</DialogHeader>
					{step === "options" && <EditorGenerateOptionsComponent options={this._options} />}
					{step === "options" && hasUnsavedEdits() && (
						<p className="text-orange">The game is built from saved scenes. Your latest edits are not saved, and would be missing.</p>
					)}
					{step === "options" && <UnsavedAssets />}
					{step === "generation" && (
						<EditorGenerateComponent
							editor={this.props.editor}
							options={this._options}
							cancellationToken={cancellationToken!}
							onDone={(outcome) => this.setState({ step: "complete", outcome })}
						/>
					)}
					{step === "complete" && <EditorGenerateCompleteComponent isCanceled={cancellationToken?.isCanceled ?? false} {...outcome} />}
					<DialogFooter>{this._getButtons()}</DialogFooter>
				</DialogContent>
			</Dialog>
		);
	}

	/**
	 * The footer depends on the step: "Cancel" and "Next", then "Stop", then "Close".
	 */
	private _getButtons() {
		const { step, cancellationToken } = this.state;
		if (step === "options") {
			return (
				<>
					<Button variant="secondary" onClick={() => this._close()}>
						Cancel
					</Button>
					<Button onClick={() => this.setState({ step: "generation", cancellationToken: new CancellationToken() })}>Next</Button>
				</>
			);
		}
		if (step === "complete") {
			return <Button onClick={() => this._close()}>Close</Button>;
		}
		const isStopping = cancellationToken?.isCanceled;
		const stop = () => {
			cancellationToken?.cancel();
			// Canceling changes the token and not the state, so React must be told to render the
			// disabled "Stopping..." button.
			this.forceUpdate();
		};
		return (
			<Button variant="secondary" disabled={isStopping} onClick={stop}>
				{isStopping && <SpinnerUIComponent width={14} color="var(--ring)" secondaryColor="var(--input)" />}
				{isStopping ? "Stopping..." : "Stop"}
			</Button>
		);
	}

	private _close() {
		this.props.onClose();
		// The step goes back to the options after the delay; at once, they would flash up in the
		// closing dialog.
		setTimeout(() => this.setState({ step: "options" }), closingTime);
	}
}

function UnsavedAssets() {
	const [names, setNames] = useState<string[]>([]);
	// The void operator makes the effect return undefined, since React would take a returned value
	// for a cleanup function.
	useEffect(() => void listUnsavedAssets().then(setNames), []);
	return names.length > 0 && <p className="text-orange">Not saved, and as last saved in the game: {names.join(", ")}.</p>;
}
