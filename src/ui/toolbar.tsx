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

const DragStrip = () => <div className="h-full min-w-4 grow [-webkit-app-region:drag]" />;

/** The window's title, if there is space for it. The window can be moved by it. */
export const ToolbarTitle = ({ children }: { children: ReactNode }) => (
	<h1 className="flex h-full min-w-0 items-center font-medium [-webkit-app-region:drag] max-md:hidden">{children}</h1>
);

/** The title bar of windows without a system frame: content, areas to move the window, window buttons. */
export function ToolbarComponent({ children, title, right }: { children?: ReactNode; title?: ReactNode; right?: ReactNode }) {
	return (
		// The title is centred in the window as long as there is enough space on both sides.
		<header className="relative z-50 grid h-9.5 w-full shrink-0 grid-cols-[minmax(max-content,1fr)_minmax(0,auto)_minmax(max-content,1fr)] bg-background">
			<div className="flex items-center">
				{children}
				<DragStrip />
			</div>
			<ToolbarTitle>{title}</ToolbarTitle>
			<div className="flex items-center">
				<DragStrip />
				{right}
				<WindowButtons />
			</div>
		</header>
	);
}
