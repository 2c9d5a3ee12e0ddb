/*
 * Shows the camera's image on a canvas that is registered as an additional view of the viewport's
 * engine. The view lasts from mount to unmount, and the close button asks the viewport to end the
 * preview.
 */
import type { Camera } from "korvale";
import { X } from "lucide-react";
import { Component, createRef } from "react";
import { Button } from "../../../../ui/button.tsx";
import type { Editor } from "../../../main.tsx";

/** What a selected camera sees, live, in a corner of the viewport. */
export class EditorPreviewCamera extends Component<{ editor: Editor; camera: Camera; hidden: boolean }> {
	private readonly _canvas = createRef<HTMLCanvasElement>();

	override componentDidMount() {
		const engine = this.props.editor.layout.preview.engine!;
		// The camera is read only here, so a different one is shown only after a new mount.
		const view = engine.registerView(this._canvas.current!, this.props.camera);
		// Drawn at the size of the main view and scaled down by the page.
		view.customResize = (canvas) => {
			const [width, height] = [engine.getRenderWidth(), engine.getRenderHeight()];
			// Even the same size empties a canvas.
			if (canvas.width !== width || canvas.height !== height) {
				canvas.width = width;
				canvas.height = height;
			}
		};
	}

	/**
	 * React still holds the canvas in its ref at this point, so the view can be found by it. The
	 * engine may already be gone, unlike on mount, where it must exist.
	 */
	override componentWillUnmount() {
		this.props.editor.layout.preview.engine?.unregisterView(this._canvas.current!);
	}

	override render() {
		const { editor, camera, hidden } = this.props;
		return (
			<div
				data-testid="camera-preview"
				hidden={hidden}
				className="absolute bottom-2 left-2 flex h-1/3 w-1/3 flex-col overflow-hidden rounded-lg border bg-black/50 shadow-layer"
			>
				<div className="flex h-7 shrink-0 items-center justify-between bg-card/80 pr-0.5 pl-2 text-sm">
					<span className="truncate">{camera.name ?? "Preview Camera"}</span>
					<Button
						variant="ghost"
						size="icon-sm"
						aria-label="Close the camera preview"
						onClick={() => editor.layout.preview.setCameraPreviewActive(null)}
					>
						<X />
					</Button>
				</div>
				<canvas ref={this._canvas} className="min-h-0 w-full flex-1 bg-black object-contain" />
			</div>
		);
	}
}
