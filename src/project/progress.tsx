import { Component } from "react";
import { createRoot, type Root } from "react-dom/client";
import { clearTimeout, setTimeout } from "../tools/load-time-timers.ts";
import { AlertDialog, AlertDialogContent, AlertDialogDescription, AlertDialogHeader, AlertDialogTitle } from "../ui/alert-dialog.tsx";
import { Progress } from "../ui/progress.tsx";

/** The bar glides from one value to the next. */
const redrawInterval = 100;

/** A job that the user must wait for: its name, and a bar. Nothing on the page can be edited meanwhile. */
export class SceneProgressComponent extends Component<{ name: string; container?: HTMLElement }, { name: string; progress: number }> {
	override state = { name: this.props.name, progress: 0 };

	/** Set by the component that mounted the dialog. */
	unmount: () => void = () => {};

	private _progress = 0;
	private _timer: ReturnType<typeof setTimeout> | undefined;

	/** Adds to the bar, which is full at 100. Thousands of steps are drawn as a few: the page belongs to the job. */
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

	dispose(): void {
		clearTimeout(this._timer);
		this.unmount();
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

/** A job that is done by then shows nothing: a dialog that flashes up only startles. */
const showDelay = 400;

/** Puts a progress dialog on the page; resolves once it is there. From then on it keeps the user's hands off. */
export function showProgress<T extends SceneProgressComponent>(
	Type: new (props: { name: string; container?: HTMLElement }) => T,
	name: string,
): Promise<T> {
	const container = document.createElement("div");
	container.className = "relative z-50 transition-opacity duration-150";
	container.style.opacity = "0";
	setTimeout(() => container.style.removeProperty("opacity"), showDelay);
	document.body.append(container);
	const root: Root = createRoot(container);
	return new Promise((resolve) => {
		const show = (component: T | null) => {
			if (component) {
				component.unmount = () => {
					// After the present rendering: a root can't go while it is drawn.
					setTimeout(() => {
						root.unmount();
						container.remove();
					});
				};
				resolve(component);
			}
		};
		root.render(<Type ref={show} name={name} container={container} />);
	});
}
