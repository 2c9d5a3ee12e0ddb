import { type CSSProperties, type KeyboardEvent, type PointerEvent, useEffect, useId, useState } from "react";
import { createPortal } from "react-dom";
import { useRedraw } from "../../ui/use-redraw.ts";
import { showDragged } from "./drag-layer.ts";
import { leaveWithEnter, takesBack } from "./leave-with-enter.ts";
import { NumberEdit, type NumberOptions } from "./number-edit.ts";
import { numberPainter } from "./paint-number.ts";
import { followSidewaysDrag } from "./sideways-drag.ts";

export interface NumberInputProps extends NumberOptions {
	/** For screen readers: what the number is. */
	name?: string;
	/** CSS class that colours the left edge, to distinguish components. */
	mark?: string;
}

const inputClasses = "field h-6 w-full min-w-0 cursor-ew-resize touch-pan-y text-ellipsis px-1.5 text-sm tabular-nums";
const filledClasses = `${inputClasses} bg-linear-to-r from-selection to-selection bg-no-repeat`;
const warnedClasses = `${inputClasses} outline-2! outline-warning!`;

const arrows: Record<string, number> = { ArrowUp: 1, ArrowDown: -1 };

/** A number that can be typed, dragged sideways and stepped with the arrow keys. NumberEdit has the rules. */
export function NumberInput({ name, mark, ...options }: NumberInputProps) {
	const [edit] = useState(() => new NumberEdit(options));
	const redraw = useRedraw();
	const anchor = `--${useId()}`;
	edit.adopt(options);

	// A panel may be rebuilt while the user is typing: the changes until then are still recorded.
	useEffect(() => () => edit.commit(), [edit]);

	const handlePress = (event: PointerEvent<HTMLInputElement>) => {
		const input = event.currentTarget;
		if (event.button !== 0) {
			return;
		}
		const { shiftKey } = event;
		const then = (action: () => void) => () => {
			action();
			redraw();
		};
		let paint: ReturnType<typeof numberPainter>;
		followSidewaysDrag(input, event, {
			start: () => {
				// Commit whatever is being typed, here or elsewhere, before this edit begins.
				(document.activeElement as HTMLElement | null)?.blur();
				edit.startDrag(shiftKey);
				paint = numberPainter(input, mark !== undefined);
			},
			move: (pixels) => {
				edit.dragBy(pixels);
				showDragged(input, "text-sm tabular-nums", paint(edit.text, edit.filled));
			},
			finish: then(() => edit.finishDrag()),
			cancel: then(() => edit.cancelDrag()),
			click: () => {
				if (document.activeElement !== input) {
					input.focus();
					input.select();
				}
			},
		});
	};

	const handleKey = (event: KeyboardEvent<HTMLInputElement>) => {
		leaveWithEnter(event);
		if (Object.hasOwn(arrows, event.key)) {
			event.preventDefault();
			edit.stepBy(arrows[event.key]! * (event.shiftKey ? 10 : 1));
			redraw();
		} else if (takesBack(event)) {
			edit.cancel();
			redraw();
			event.currentTarget.blur();
		}
	};

	const filled = edit.filled;
	return (
		<>
			<input
				aria-label={name}
				spellCheck={false}
				autoComplete="off"
				value={edit.text}
				data-takes-escape={edit.isEdited || undefined}
				className={`${edit.isWarned ? warnedClasses : filled === undefined ? inputClasses : filledClasses} ${mark ?? ""}`}
				style={
					edit.isWarned
						? ({ anchorName: anchor } as CSSProperties)
						: filled === undefined
							? undefined
							: { backgroundSize: `${filled}% 100%` }
				}
				onChange={(event) => {
					edit.type(event.target.value);
					redraw();
				}}
				onBlur={() => {
					edit.commit();
					redraw();
				}}
				// Without this, a number that is cut off would look like a complete one.
				onPointerEnter={({ currentTarget }) => {
					currentTarget.title = currentTarget.scrollWidth > currentTarget.clientWidth ? currentTarget.value : "";
				}}
				onKeyDown={handleKey}
				onKeyUp={leaveWithEnter}
				onPointerDown={handlePress}
				// The press alone must neither focus nor select, since it may become a drag.
				onMouseDown={(event) => document.activeElement !== event.currentTarget && event.preventDefault()}
			/>
			{edit.isWarned && createPortal(<Refusal anchor={anchor}>{edit.allowed}</Refusal>, document.body)}
		</>
	);
}

/** Below the field, wherever it moves. */
const Refusal = ({ anchor, children }: { anchor: string; children: string }) => (
	<div
		role="alert"
		className="pointer-events-none fixed z-50 mt-1 rounded-md bg-warning px-2 py-0.5 text-black text-sm [position-visibility:anchors-visible] [top:anchor(bottom)] [left:anchor(left)]"
		style={{ positionAnchor: anchor } as CSSProperties} // newer than the type definitions
	>
		{children}
	</div>
);
