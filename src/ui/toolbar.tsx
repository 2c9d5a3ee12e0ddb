import { application, currentWindow } from "desktop-shell/page";
import { Minus, Square, X } from "lucide-react";
import type { ReactNode } from "react";
import { isDarwin } from "../tools/os.ts";

const windowButtons = [
	{ label: "Minimize", icon: Minus, action: currentWindow.minimize },
	{ label: "Maximize", icon: Square, action: currentWindow.toggleMaximize },
	{ label: "Close", icon: X, action: currentWindow.close },
];

/** Minimize, maximize or restore, close: for windows without the system's own buttons. */
export function WindowButtons() {
	if (isDarwin() ? !application.env.DEBUG : application.isOnDisplay) {
		return null;
	}
	return windowButtons.map(({ label, icon: Icon, action }) => (
		<button
			key={label}
			type="button"
			aria-label={label}
			title={label}
			onClick={() => action()}
			className="grid size-9.5 place-content-center text-muted-foreground transition-colors last:hover:bg-destructive last:hover:text-destructive-foreground hover:bg-accent hover:text-foreground"
		>
			<Icon className="size-4" />
		</button>
	));
}

/** The title bar of windows without a frame of the system's: content, a strip to move the window by, window buttons. */
export function ToolbarComponent({ children, right }: { children?: ReactNode; right?: ReactNode }) {
	return (
		<header className="relative z-50 flex h-9.5 w-full shrink-0 items-center bg-background">
			{children}
			<div className="h-full min-w-8 grow [-webkit-app-region:drag]" />
			{right}
			<WindowButtons />
		</header>
	);
}
