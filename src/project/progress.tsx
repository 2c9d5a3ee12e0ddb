import { Component } from "react";
import { createRoot } from "react-dom/client";
import type { EditorWindow } from "../editor/editor-window.ts";
import { restKeys } from "../tools/resting-keys.ts";
import { AlertDialog, AlertDialogContent, AlertDialogDescription, AlertDialogHeader, AlertDialogTitle } from "../ui/alert-dialog.tsx";
import { Progress } from "../ui/progress.tsx";

/** The bar glides from one value to the next. */
const redrawInterval = 100;

/** The progress dialog of a job. It blocks the page, so that nothing can be edited during the job. */
class SceneProgressComponent extends Component<{ name: string; container?: HTMLElement }, { name: string; progress: number }> {
	override state = { name: this.props.name, progress: 0 };

	/** Set by the function that shows the dialog. */
	dispose: () => void = () => {};

	private _progress = 0;
	private _timer: ReturnType<typeof setTimeout> | undefined;

	/** Adds to the bar, which is full at 100. It isn't redrawn for each of thousands of steps, since that would slow down the job. */
	step(amount: number): void {
		this._progress += amount;
		this._timer ??= setTimeout(() => {
			this._timer = undefined;
			this.setState({ progress: Math.min(100, this._progress) });
		}, redrawInterval);
	}

	setName(name: string): void {
		this.setState({ name });
	}

	override componentWillUnmount(): void {
		clearTimeout(this._timer);
	}

	override render() {
		return (
			<AlertDialog open>
				<AlertDialogContent container={this.props.container} isPageBright>
					<AlertDialogHeader>
						<AlertDialogTitle>{this.state.name}...</AlertDialogTitle>
						<AlertDialogDescription asChild>
							<div>
								<Progress value={this.state.progress} />
							</div>
						</AlertDialogDescription>
					</AlertDialogHeader>
				</AlertDialogContent>
			</AlertDialog>
		);
	}
}

/** Milliseconds. Shorter jobs show no dialog, since it would only flash. */
const showDelay = 400;

/** Resolves once the dialog blocks the page. */
function showDialog(name: string, onEnd = () => {}): Promise<SceneProgressComponent> {
	const container = document.createElement("div");
	container.className = "relative z-50 transition-opacity duration-150";
	container.style.opacity = "0";
	setTimeout(() => container.style.removeProperty("opacity"), showDelay);
	document.body.append(container);
	let hasTakenPress = false;
	container.addEventListener("pointerdown", () => (hasTakenPress = true));
	const root = createRoot(container);
	return new Promise((resolve) => {
		const begin = (component: SceneProgressComponent | null) => {
			if (component) {
				component.dispose = () => {
					onEnd();
					// Later, since React can't unmount a root while it renders it.
					setTimeout(() => {
						root.unmount();
						container.remove();
						if (hasTakenPress) {
							restKeys();
						}
					});
				};
				resolve(component);
			}
		};
		root.render(<SceneProgressComponent ref={begin} name={name} container={container} />);
	});
}

/** Also pauses the viewport: the scene doesn't change, and the job gets the main thread. */
function showPausingDialog({ layout: { preview } }: EditorWindow, name: string): Promise<SceneProgressComponent> {
	preview.setRenderScene(false);
	return showDialog(name, () => preview.setRenderScene(true));
}

// One dialog for all jobs.
export {
	SceneProgressComponent as ExportSceneProgressComponent,
	SceneProgressComponent as LoadSceneProgressComponent,
	SceneProgressComponent as SaveSceneProgressComponent,
	showDialog as showLoadSceneProgressDialog,
	showPausingDialog as showExportSceneProgressDialog,
	showPausingDialog as showSaveSceneProgressDialog,
};
