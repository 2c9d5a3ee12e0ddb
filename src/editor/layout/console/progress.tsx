import { Check } from "lucide-react";
import { Component, type ReactNode } from "react";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";

export interface ConsoleProgressState {
	message: ReactNode;
	done: boolean;
	error: boolean;
}

/** The progress of a longer job. It can always be updated, even if its line was never displayed or has been cleared. */
export class ConsoleProgress {
	state: ConsoleProgressState;
	/** While it shows. */
	line: Component | null = null;

	constructor(message: ReactNode) {
		this.state = { message, done: false, error: false };
	}

	setState(change: Partial<ConsoleProgressState>): void {
		this.state = { ...this.state, ...change };
		this.line?.forceUpdate();
	}
}

/** The console line of a longer job. */
export class EditorConsoleProgressLogComponent extends Component<{ progress: ConsoleProgress }> {
	override componentDidMount() {
		this.props.progress.line = this;
	}

	override componentWillUnmount() {
		this.props.progress.line = null;
	}

	override render() {
		const { message, done, error } = this.props.progress.state;
		return (
			<span className={`flex items-center gap-2 whitespace-nowrap ${error ? "text-danger" : ""}`}>
				{!error && (done ? <Check width={14} height={14} /> : <SpinnerUIComponent width="14" height="14" />)}
				<span>{message}</span>
			</span>
		);
	}
}
