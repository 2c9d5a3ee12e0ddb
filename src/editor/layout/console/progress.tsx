import { Check } from "lucide-react";
import { Component, type ReactNode } from "react";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";

export interface ConsoleProgressState {
	message: ReactNode;
	done: boolean;
	error: boolean;
}

/** A console line that tells how a longer job goes. The caller changes it through `setState`. */
export class EditorConsoleProgressLogComponent extends Component<
	{ message: ReactNode; onMount(line: EditorConsoleProgressLogComponent): void },
	ConsoleProgressState
> {
	override state: ConsoleProgressState = { message: this.props.message, done: false, error: false };

	override componentDidMount() {
		this.props.onMount(this);
	}

	override render() {
		const { message, done, error } = this.state;
		return (
			<span className={`flex items-center gap-2 whitespace-nowrap ${error ? "text-red-500" : ""}`}>
				{!error && (done ? <Check width={14} height={14} /> : <SpinnerUIComponent width="14" height="14" />)}
				<span>{message}</span>
			</span>
		);
	}
}
