import { Component, type ReactNode } from "react";
import { layoutStorageKey } from "./layout/default-layout.ts";

const retriedKey = "korvale-editor-layout-retried";

/**
 * An error of the layout itself (panels have boundaries of their own) is most likely a stored arrangement that can't
 * be drawn: forget it and load the page again, once.
 */
export class LayoutBoundary extends Component<{ children: ReactNode }, { error: Error | null }> {
	override state: { error: Error | null } = { error: null };

	static getDerivedStateFromError(error: unknown) {
		return { error: error instanceof Error ? error : new Error(String(error)) };
	}

	override componentDidCatch() {
		localStorage.removeItem(layoutStorageKey);
		if (!sessionStorage.getItem(retriedKey)) {
			sessionStorage.setItem(retriedKey, "true");
			location.reload();
		}
	}

	override render() {
		if (!this.state.error) {
			return this.props.children;
		}
		return (
			<div role="alert" className="flex h-screen items-center justify-center p-8">
				The editor's layout could not be drawn: {this.state.error.message}
			</div>
		);
	}
}
