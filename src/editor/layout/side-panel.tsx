import { type PointerEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { cn } from "../../ui/class-names.ts";

interface SidePanelProps {
	isOpen: boolean;
	/** Called when the user has closed the panel by dragging its edge. */
	onClose(): void;
	/** Called when the panel starts to slide open, with the duration in milliseconds. */
	onOpen(getLeft: () => number, duration: number): void;
	children: ReactNode;
}

const slideDuration = 300;
/** Percentages of the window's width. */
const [min, usual, max] = [15, 30, 70];

/** A panel that slides in at the right edge of the window. Its content stays mounted while it is closed. */
export function SidePanel({ isOpen, onClose, onOpen, children }: SidePanelProps) {
	const panel = useRef<HTMLElement>(null);
	const [width, setWidth] = useState(usual);
	const [isDragged, setDragged] = useState(false);
	const [wasOpen, setWasOpen] = useState(isOpen);
	if (isOpen !== wasOpen) {
		setWasOpen(isOpen);
		if (isOpen) {
			queueMicrotask(() => onOpen(() => panel.current?.getBoundingClientRect().left ?? innerWidth, slideDuration));
		}
	}
	useEffect(() => {
		// Notices are placed beside the panel, since they would cover the agent's prompt.
		const { style } = document.documentElement;
		style.setProperty("--side-panel-width", isOpen ? `${width}vw` : "0px");
		return () => void style.removeProperty("--side-panel-width");
	}, [isOpen, width]);
	const drag = ({ clientX }: PointerEvent) => {
		const share = 100 - (clientX / innerWidth) * 100;
		if (share < min / 2) {
			setDragged(false);
			onClose();
		} else {
			setWidth(Math.min(max, Math.max(min, share)));
		}
	};
	const change = (by: number) => setWidth(Math.min(max, Math.max(min, width + by)));
	return (
		<>
			{isOpen && (
				<div
					role="separator"
					tabIndex={0}
					aria-label="Width of the assistant"
					aria-orientation="vertical"
					aria-valuenow={Math.round(width)}
					className="relative z-10 w-px shrink-0 cursor-ew-resize touch-none bg-border after:absolute after:inset-y-0 after:-left-1 after:-right-1 hover:bg-ring focus-visible:bg-ring focus-visible:outline-none"
					onPointerDown={(event) => {
						event.currentTarget.setPointerCapture(event.pointerId);
						setDragged(true);
					}}
					onPointerMove={(event) => isDragged && drag(event)}
					onLostPointerCapture={() => setDragged(false)}
					onKeyDown={({ key }) => (key === "ArrowLeft" && change(2)) || (key === "ArrowRight" && change(-2))}
				/>
			)}
			<aside
				ref={panel}
				inert={!isOpen}
				className={cn("shrink-0 overflow-hidden", !isDragged && "transition-[width] ease-out motion-reduce:transition-none")}
				style={{ width: isOpen ? `${width}%` : 0, transitionDuration: `${slideDuration}ms` }}
			>
				{/* The content isn't resized while the panel slides. */}
				<div className="h-full" style={{ width: `${width}vw`, maxWidth: isDragged ? "100%" : undefined }}>
					{children}
				</div>
			</aside>
		</>
	);
}
