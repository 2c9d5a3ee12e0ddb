import { Component, type ReactNode } from "react";
import { Button } from "../ui/button.tsx";
import { layoutStorageKey } from "./layout/default-layout.ts";

/** Survives reloads of the window. */
const reloadedKey = "korvale-editor-layout-reloaded";

/**
 * An error in the layout itself (panels have boundaries of their own) most likely means that the stored arrangement can't be
 * drawn: discard it and reload the page. Only once, or a permanent error would reload it for ever.
 */
export class LayoutBoundary extends Component<{ children: ReactNode }, { error: Error | null }> {
	override state: { error: Error | null } = { error: null };

	static getDerivedStateFromError(error: unknown) {
		return { error: error instanceof Error ? error : new Error(String(error)) };
	}

	override componentDidCatch(error: Error) {
		console.error(error);
		localStorage.removeItem(layoutStorageKey);
		if (!sessionStorage.getItem(reloadedKey)) {
			sessionStorage.setItem(reloadedKey, "true");
			location.reload();
		}
	}

	override render() {
		const { error } = this.state;
		if (!error) {
			return this.props.children;
		}
		return (
			<div role="alert" className="flex h-screen flex-col items-center justify-center gap-3 p-8 text-center">
				<p className="text-lg">The editor's window could not be drawn.</p>
				<p className="max-w-prose break-words text-muted-foreground">{error.message}</p>
				<Button variant="secondary" onClick={() => location.reload()}>
					Reload window
				</Button>
			</div>
		);
	}
}
