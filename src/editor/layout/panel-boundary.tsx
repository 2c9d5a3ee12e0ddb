/*
 * Keeps an error thrown while one panel renders from taking down the rest of the window. React
 * first asks for the new state, which replaces the children by a message, and then calls the hook
 * that reports the error. The button clears the error and counts up the attempt, which builds the
 * children anew.
 */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { findCodeLocation } from "../../tools/reason.ts";
import { Button } from "../../ui/button.tsx";

interface PanelBoundaryProps {
	title: string;
	/** Called after each failure, to report it in the console panel. */
	onError(message: string): void;
	children: ReactNode;
}

/** Catches errors of one panel, and shows a button to rebuild it. */
export class PanelBoundary extends Component<PanelBoundaryProps, { error: Error | null; attempt: number }> {
	/**
	 * The attempt is the key of the wrapper: a new key makes React discard the old children with
	 * their state.
	 */
	override state = { error: null, attempt: 0 };

	/**
	 * React merges this into the state, so the attempt is kept. Anything can be thrown, so other
	 * values are wrapped in an Error.
	 */
	static getDerivedStateFromError(error: unknown) {
		return { error: error instanceof Error ? error : new Error(String(error)) };
	}

	override componentDidCatch(error: Error, info: ErrorInfo) {
		console.error(error, info.componentStack);
		const location = findCodeLocation(error);
		this.props.onError(`The panel "${this.props.title}" failed: ${error.message}${location ? ` (${location})` : ""}`);
	}

	override render() {
		const error: Error | null = this.state.error;
		if (!error) {
			return (
				<div key={this.state.attempt} className="contents">
					{this.props.children}
				</div>
			);
		}
		return (
			<div role="alert" className="flex h-full w-full flex-col items-center justify-center gap-3 p-4 text-center">
				<p className="font-medium">This panel ran into an error.</p>
				<p className="max-w-prose break-words text-muted-foreground">{(error as Error).message}</p>
				<Button variant="secondary" onClick={() => this.setState(({ attempt }) => ({ error: null, attempt: attempt + 1 }))}>
					Reload panel
				</Button>
			</div>
		);
	}
}
