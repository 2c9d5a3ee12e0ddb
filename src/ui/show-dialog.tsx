import type { KeyboardEvent, ReactNode } from "react";
import { createRoot } from "react-dom/client";
import {
	AlertDialog,
	AlertDialogAction,
	AlertDialogCancel,
	AlertDialogContent,
	AlertDialogDescription,
	AlertDialogFooter,
	AlertDialogHeader,
	AlertDialogTitle,
} from "./alert-dialog.tsx";
import { Input } from "./input.tsx";
import { isStrayClick, noteArrival } from "./stray-click.ts";

// Opens dialogs from any code. Each has a React root of its own above the page.

export interface DialogHandle {
	/** Removes the dialog. Does nothing when called again. */
	close(): void;
	/** Resolves when the dialog is closed. */
	wait(): Promise<void>;
}

export interface ConfirmOptions {
	/** The body is a single element that replaces the description. */
	asChild?: boolean;
	cancelText?: string;
	confirmText?: string;
	/** Nothing is lost by confirming. The confirm button then has the focus at first, and Enter confirms from anywhere in the body. */
	isHarmless?: boolean;
	/** Opens by itself, perhaps while the user types elsewhere: keys press nothing until a button is chosen. */
	isUnexpected?: boolean;
}

interface Frame {
	title: ReactNode;
	body: ReactNode;
	asChild?: boolean;
	/** Below the body. */
	input?: ReactNode;
	/** A button with `data-first` has the focus unless there is a text field, and Enter presses it from anywhere in the dialog. */
	footer?: ReactNode;
	fitsContent?: boolean;
	isUnexpected?: boolean;
	onEscape?: () => void;
}

/** Focuses the text field, what Enter presses, or the button that changes nothing, so that keys never go to the page behind the dialog. */
function focusFirst(event: Event): void {
	const box = event.currentTarget as HTMLElement; // the dialog's own event
	event.preventDefault();
	const find = (part: string) => box.querySelector<HTMLElement>(part);
	(find("input") ?? find("[data-first]") ?? find("footer button") ?? box).focus();
}

function focusBox(event: Event): void {
	event.preventDefault();
	(event.currentTarget as HTMLElement).focus(); // the dialog's own event
}

/** What Enter presses, opens or changes itself. */
const takesEnter = "button:not([role=switch]), a, textarea, [role=option]";

function answerWithEnter(event: KeyboardEvent<HTMLElement>): void {
	const isTaken = event.defaultPrevented || (event.target as Element).closest(takesEnter);
	if (event.key !== "Enter" || event.nativeEvent.isComposing || isTaken) {
		return;
	}
	const answer = event.currentTarget.querySelector<HTMLElement>("[data-first]");
	if (answer) {
		event.preventDefault();
		answer.click();
	}
}

/** For questions that the functions below don't cover. */
export function openLayer(render: (handle: DialogHandle) => Frame): DialogHandle {
	// Otherwise, the dialog would show the page's text selection.
	getSelection()?.removeAllRanges();
	const container = document.createElement("div");
	document.body.append(container);
	const root = createRoot(container);
	let tellClosed = () => {};
	const closed = new Promise<void>((resolve) => (tellClosed = resolve));
	const handle: DialogHandle = {
		close() {
			root.unmount();
			container.remove();
			tellClosed();
		},
		wait: () => closed,
	};
	const { title, body, asChild, input, footer, fitsContent, isUnexpected, onEscape } = render(handle);
	root.render(
		<AlertDialog open onOpenChange={onEscape}>
			<AlertDialogContent
				container={container}
				onOpenAutoFocus={(event) => {
					noteArrival();
					isUnexpected ? focusBox(event) : focusFirst(event);
				}}
				className={fitsContent ? "w-fit min-w-80 max-w-[95vw]" : undefined}
				onKeyDown={answerWithEnter}
				onClickCapture={(event) => {
					if (isStrayClick(event)) {
						event.preventDefault();
						event.stopPropagation();
					}
				}}
				onEscapeKeyDown={(event) => event.isComposing && event.preventDefault()}
			>
				<AlertDialogHeader>
					<AlertDialogTitle>{title}</AlertDialogTitle>
					{/* A custom element contains controls, which don't need the style of a description. */}
					<AlertDialogDescription asChild={asChild} className={asChild ? "text-foreground" : undefined}>
						{body}
					</AlertDialogDescription>
				</AlertDialogHeader>
				{input}
				<AlertDialogFooter>{footer}</AlertDialogFooter>
			</AlertDialogContent>
		</AlertDialog>,
	);
	return handle;
}

/** Shows a message. It is closed by its button or by the caller. */
export function showAlert(title: ReactNode, children: ReactNode, asChild?: boolean): DialogHandle {
	return openLayer(({ close }) => ({
		title,
		body: children,
		asChild,
		fitsContent: true,
		footer: (
			<AlertDialogAction data-first onClick={close}>
				Continue
			</AlertDialogAction>
		),
	}));
}

/** Shows any content without buttons. It is closed by Escape or by the caller, usually from the content itself. */
export function showDialog(title: ReactNode, children: ReactNode, asChild?: boolean): DialogHandle {
	return openLayer(({ close }) => ({ title, body: children, asChild, fitsContent: true, onEscape: close }));
}

export function showConfirm(title: ReactNode, children: ReactNode, options: ConfirmOptions = {}): Promise<boolean> {
	const { asChild, cancelText = "Cancel", confirmText = "Continue", isHarmless, isUnexpected } = options;
	return new Promise((resolve) => {
		openLayer(({ close }) => {
			const answer = (confirmed: boolean) => () => {
				close();
				resolve(confirmed);
			};
			return {
				title,
				body: children,
				asChild,
				isUnexpected,
				// Another text stands for an answer of its own.
				onEscape: cancelText === "Cancel" ? answer(false) : undefined,
				footer: (
					<>
						<AlertDialogCancel onClick={answer(false)}>{cancelText}</AlertDialogCancel>
						<AlertDialogAction data-first={isHarmless} onClick={answer(true)}>
							{confirmText}
						</AlertDialogAction>
					</>
				),
			};
		});
	});
}

/** Asks before unsaved work is lost. True: save. False: discard. Null: cancel. */
export function showSaveQuestion(
	title: ReactNode,
	children: ReactNode,
	{ saveText = "Save", refuseText = "Don't Save" } = {},
): Promise<boolean | null> {
	return new Promise((resolve) => {
		openLayer(({ close }) => {
			const answer = (isSaved: boolean | null) => () => {
				close();
				resolve(isSaved);
			};
			return {
				title,
				body: children,
				onEscape: answer(null),
				footer: (
					<>
						<AlertDialogCancel onClick={answer(null)}>Cancel</AlertDialogCancel>
						<AlertDialogCancel onClick={answer(false)}>{refuseText}</AlertDialogCancel>
						<AlertDialogAction data-first onClick={answer(true)}>
							{saveText}
						</AlertDialogAction>
					</>
				),
			};
		});
	});
}

/** Resolves with the text, or with null when cancelled. */
export function showPrompt(title: ReactNode, children: ReactNode, value = ""): Promise<string | null> {
	return new Promise((resolve) => {
		openLayer(({ close }) => {
			let field: HTMLInputElement | null = null;
			let isNew = true;
			// What is typed first replaces the suggested text.
			const selectOnce = () => {
				if (isNew) {
					field?.select();
				}
				isNew = false;
			};
			const answer = (getResult: () => string | null) => () => {
				close();
				resolve(getResult());
			};
			return {
				title,
				body: children,
				onEscape: answer(() => null),
				input: (
					<Input
						placeholder="Value..."
						defaultValue={value}
						ref={(input: HTMLInputElement | null) => void (field = input ?? field)}
						onFocus={selectOnce}
					/>
				),
				footer: (
					<>
						<AlertDialogCancel onClick={answer(() => null)}>Cancel</AlertDialogCancel>
						<AlertDialogAction data-first onClick={answer(() => field?.value ?? "")}>
							Continue
						</AlertDialogAction>
					</>
				),
			};
		});
	});
}
