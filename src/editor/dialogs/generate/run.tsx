/*
 * Runs one generation of the project and shows its progress by step. Mounting starts the work: the
 * project is packed under a lock, then uploaded if that was chosen and nothing failed. Progress
 * and step details arrive through callbacks and go into the state that render reads. Failures are
 * either collected in a list or thrown; componentDidMount brings both into one outcome and hands
 * it to onDone.
 */
import { paths } from "desktop-shell/page";
import { CanceledError, type CancellationToken, type PackStep, type StepDetails } from "korvale-editor-cli";
import { Check } from "lucide-react";
import { Component } from "react";
import { packProject } from "../../../project/pack/pack.ts";
import { s3 } from "../../../project/pack/package/index.ts";
import { findUploadedOriginal, noteUpload } from "../../../project/pack/upload-note.ts";
import { withProjectLock } from "../../../tools/project-lock.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { wait } from "../../../tools/tools.ts";
import { showConfirm } from "../../../ui/dialog.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { toast } from "../../../ui/toaster.tsx";
import type { Editor } from "../../main.tsx";
import type { GenerateOutcome } from "./complete.tsx";
import type { GenerateOptions } from "./options.tsx";

interface GenerateProps {
	editor: Editor;
	options: GenerateOptions;
	cancellationToken: CancellationToken;
	onDone: (outcome: GenerateOutcome) => void;
}

interface GenerateState {
	packing: number;
	/**
	 * Above zero, it also tells componentDidMount that part of the upload has taken place.
	 */
	uploading: number;
	/**
	 * A step without an entry hasn't started and is shown faded.
	 */
	steps: Partial<Record<PackStep, StepDetails>>;
}

const titles: Record<PackStep, string> = { assets: "Assets", scenes: "Scenes", scripts: "Scripts", upload: "Upload to S3" };

/** Asks once whether a copied project may upload to the address of the first one. */
async function askForAddress(projectFolder: string): Promise<boolean> {
	// Null means that there is nothing to ask, and the upload may go on.
	const original = await findUploadedOriginal(projectFolder);
	const question = `This project is a copy of "${original}". If its file ".env" still says where that game goes, this one will replace it there.`;
	return original === null || showConfirm("Upload to the address in .env?", question, { confirmText: "Upload" });
}

/** One run of the generation. It begins when this is shown. */
export class EditorGenerateComponent extends Component<GenerateProps, GenerateState> {
	override state: GenerateState = { packing: 0, uploading: 0, steps: {} };

	override async componentDidMount() {
		const { editor, onDone } = this.props;
		const { preview, console } = editor.layout;
		// The viewport pauses, so that the work gets the main thread.
		preview.setRenderScene(false);
		// This stays the outcome when the run is canceled before any upload: no failures, as
		// canceling is not an error.
		let outcome: GenerateOutcome = { failures: [] };
		try {
			outcome = { failures: await this._run() };
		} catch (error) {
			if (!(error instanceof CanceledError)) {
				const reason = reasonOf(error);
				console.error(`The project could not be generated: ${reason}`);
				outcome = { failures: [reason] };
			}
			// This covers errors and cancellation alike. A run that breaks off at 40% of the
			// upload lists its reason and this line; a canceled one lists this line alone.
			if (this.state.uploading > 0) {
				outcome.failures.push("Part of the new game is online. Upload again to complete it.");
			}
		} finally {
			// The viewport must resume however the run ended.
			preview.setRenderScene(true);
		}
		// Show the last step for a moment before the result replaces it.
		await wait(300);
		onDone(outcome);
	}

	override render() {
		const { packing, uploading, steps } = this.state;
		return (
			<div className="flex flex-col gap-2">
				<Step title={titles.assets} progress={packing} details={steps.assets} />
				<Step title={titles.scenes} details={steps.scenes} />
				<Step title={titles.scripts} details={steps.scripts} />
				{this.props.options.uploadToS3 && <Step title={titles.upload} progress={uploading} details={steps.upload} />}
			</div>
		);
	}

	private async _run(): Promise<string[]> {
		const { editor, options, cancellationToken } = this.props;
		if (!editor.state.projectPath) {
			throw new Error("No project is open.");
		}
		const projectFolder = paths.dirname(editor.state.projectPath);
		// The question comes before the packing, so the long work isn't interrupted by it.
		// Declining skips the upload and not the build.
		const mayUpload = !options.uploadToS3 || (await askForAddress(projectFolder));
		const pack = () =>
			packProject(editor, projectFolder, {
				...options,
				cancellationToken,
				onProgress: (packing) => this.setState({ packing }),
				onStepChanged: (step, details) => this._showStep(step, details),
			});
		// The message takes the row of the scenes until the packing reports that step itself.
		const tellWait = () => this._showStep("scenes", { message: "Waiting for another build of this project" });
		// The lock covers the packing alone; the upload below starts after it.
		const failures = await withProjectLock(projectFolder, "build", pack, tellWait);
		// The order of these cases matters: an incomplete game is never uploaded, even if the user
		// agreed to the address. Without the upload option mayUpload is true, so none of the cases
		// applies.
		if (options.uploadToS3 && failures.length > 0) {
			// The previous complete game stays in place for players.
			failures.push("Nothing was uploaded, since the game is not complete.");
		} else if (!mayUpload) {
			failures.push('Nothing was uploaded. The file ".env" says where the game goes.');
		} else if (options.uploadToS3) {
			await s3(projectFolder, {
				noPack: true,
				cancellationToken,
				onProgress: (uploading) => this.setState({ uploading }),
				onStepChanged: (step, details) => {
					// A failed step is reported as a warning that doesn't time out, and the row
					// keeps its last details.
					if (details.success === false) {
						editor.layout.console.warn(details.message);
						toast.warning(details.message, { duration: Number.POSITIVE_INFINITY });
					} else {
						this._showStep(step, details);
					}
				},
			});
			await noteUpload(projectFolder).catch(() => {}); // then the next upload may ask
		}
		return failures;
	}

	/**
	 * The function form merges into the latest steps, so reports that arrive before the next
	 * render don't overwrite each other.
	 */
	private _showStep(step: PackStep, details: StepDetails) {
		this.setState(({ steps }) => ({ steps: { ...steps, [step]: details } }));
	}
}

/** Filled from the left as far as the work is done. */
function Step({ title, progress, details }: { title: string; progress?: number; details: StepDetails | undefined }) {
	// Without details the row is faded and shows "..."; with them it has a spinner until success
	// is true, and then a check mark. A progress of 37.5 fills 37.5% of the width and reads
	// "37.50%"; steps without progress get no bar.
	return (
		<section
			aria-label={title}
			className={`relative flex items-center gap-3 overflow-hidden rounded-lg border px-3 py-2 ${details ? "" : "opacity-50"}`}
		>
			{progress !== undefined && <div className="absolute inset-y-0 left-0 bg-selection/40" style={{ width: `${progress}%` }} />}
			<div className="relative grid size-5 place-content-center">
				{details?.success ? (
					<Check className="size-5 text-success" />
				) : (
					details && <SpinnerUIComponent width={18} color="var(--ring)" secondaryColor="var(--input)" />
				)}
			</div>
			<div className="relative min-w-0">
				<div className="font-medium">
					{title}
					{progress !== undefined && ` (${progress.toFixed(2)}%)`}
				</div>
				<div className="truncate text-muted-foreground">{details?.message ?? "..."}</div>
			</div>
		</section>
	);
}
