import { Component, type ReactNode } from "react";
import { Button } from "../ui/button.tsx";
import { layoutStorageKey } from "./layout/default-layout.ts";

/** Lasts as long as the window, through its reloads. */
const reloadedKey = "korvale-editor-layout-reloaded";

/**
 * An error of the layout itself (panels have boundaries of their own) is most likely a stored arrangement that can't
 * be drawn: forget it and load the page again. Once only, or a lasting error would load it for ever.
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
