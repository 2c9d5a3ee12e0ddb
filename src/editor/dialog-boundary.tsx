import { Component, type ReactNode } from "react";
import { toast } from "../ui/toaster.tsx";

const maxAttempts = 3;

/** An error in a dialog closes only that dialog. */
export class DialogBoundary extends Component<{ children: ReactNode }, { hasFailed: boolean }> {
	override state = { hasFailed: false };

	private _attempts = 0;

	static getDerivedStateFromError() {
		return { hasFailed: true };
	}

	override componentDidCatch(error: Error) {
		console.error(error);
		toast.error(`The dialog was closed after an error: ${error.message}`);
		// Mounted again, the dialog is closed. If it fails even then, it stays away.
		if (++this._attempts < maxAttempts) {
			this.setState({ hasFailed: false });
		}
	}

	override render() {
		return this.state.hasFailed ? null : this.props.children;
	}
}
