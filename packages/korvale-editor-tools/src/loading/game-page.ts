import { type Engine, GetReason, IsFocusFree, IsInScrollingPage, MakeFocusable } from "korvale";
import { CanvasNotice } from "./canvas-notice.ts";

/** A game that fails once may go on; after as many failed frames in a row its picture just stands still. */
const maxFailures = 10;

const known = new WeakSet<Engine>();

/** Makes a page serve the game on its canvas, in the same way wherever it runs. Only the first call for an engine has an effect. */
export function preparePage(engine: Engine): void {
	const canvas = engine.inputElement;
	if (!canvas || known.has(engine)) {
		return;
	}
	known.add(engine);
	const ending = new AbortController();
	engine.onDisposeObservable.addOnce(() => ending.abort());
	takeInput(engine, canvas, ending.signal);
	showFailures(engine);
	restOutOfSight(engine, canvas, ending.signal);
}

function takeInput(engine: Engine, canvas: HTMLElement, signal: AbortSignal): void {
	const { ownerDocument: page } = canvas;
	MakeFocusable(canvas, signal);
	canvas.style.userSelect = canvas.style.webkitUserSelect = "none";
	canvas.addEventListener("contextmenu", (event) => engine.leaveContextMenuAlone || event.preventDefault(), { signal });

	// A clicked button of the game's menu would keep the keyboard, and the next jump would press it again. A field for the player's name
	// may be gone with its menu.
	let last: Element | null = null;
	page.addEventListener("focusin", () => (last = page.activeElement), { signal });
	const takeBack = ({ type, detail }: UIEvent) =>
		setTimeout(() => {
			const isClicked = type === "click" && detail > 0 && page.activeElement?.matches("button, [type=button], [type=submit]");
			const isGone = last?.getClientRects().length === 0 && IsFocusFree(page);
			if (!signal.aborted && (isClicked || isGone) && !IsInScrollingPage(canvas)) {
				canvas.focus({ preventScroll: true });
			}
		});
	page.addEventListener("click", takeBack, { signal });
	page.addEventListener("keydown", takeBack, { signal });
	page.addEventListener("keydown", (event) => scrolls(event, canvas) && event.preventDefault(), { signal });
}

/** In a frame, keys that its own page can't use scroll the page around it: with each jump. */
const scrolls = ({ key, target, altKey, metaKey }: KeyboardEvent, canvas: HTMLElement): boolean =>
	/^( |Arrow.+)$/.test(key) &&
	!(altKey || metaKey) && // some of these leave the page
	(target === canvas || target === canvas.ownerDocument.body) &&
	!IsInScrollingPage(canvas);

function showFailures(engine: Engine): void {
	let count = 0;
	let hasFailed = false;
	engine.onFrameFailedObservable.add((error) => {
		hasFailed = true;
		count++;
		if (count === maxFailures) {
			CanvasNotice.of(engine)?.showError(`The game can't go on.\n${describeFailure(error)}`);
		}
	});
	engine.onEndFrameObservable.add(() => {
		if (!hasFailed && count >= maxFailures) {
			CanvasNotice.of(engine)?.remove();
		}
		count = hasFailed ? count : 0;
		hasFailed = false;
	});
}

/** As browsers say that a part of the code is no longer on the server. */
const missingCode = /dynamically imported module|importing a module script failed/i;

/** As they say that the connection has broken. */
const brokenConnection = /failed to fetch|network ?error|load failed/i;

/** For the player. */
export function describeFailure(error: unknown, advice = ""): string {
	const reason = GetReason(error);
	if (missingCode.test(reason)) {
		return "There is a new version of the game. Load the page again.";
	}
	return brokenConnection.test(reason) ? "The connection has broken. Load the page again." : `${reason}\n${advice}`;
}

/** Several scenes on a long page would otherwise all be drawn, though hardly one is seen. */
function restOutOfSight(engine: Engine, canvas: HTMLElement, signal: AbortSignal): void {
	const watching = new IntersectionObserver((entries) => {
		engine.isOutOfSight = canvas.isConnected && !entries.at(-1)!.isIntersecting;
	});
	watching.observe(canvas);
	signal.addEventListener("abort", () => watching.disconnect());
}
