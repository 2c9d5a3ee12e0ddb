import { paths } from "desktop-shell/page";
import { Component } from "react";
import { Progress } from "../../../ui/progress.tsx";

/** How much of a model was sent to the converter service. */
export class EditorPreviewConvertProgress extends Component<{ absolutePath: string }, { value: number }> {
	override state = { value: 0 };

	override render() {
		return (
			<div className="flex min-w-48 flex-col gap-1">
				<div>Converting scene {paths.basename(this.props.absolutePath)}...</div>
				<Progress aria-label="Conversion" value={this.state.value} />
			</div>
		);
	}
}
