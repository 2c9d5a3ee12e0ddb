/** In pixels. The margins around a canvas of the window's height let its page scroll a little. */
const scrolledByMargins = 50;

/**
 * Whether the element is a part of a page that can be scrolled. Then arrows, wheel and fingers are the page's until somebody has
 * pressed the element.
 */
export function IsInScrollingPage({ ownerDocument, parentElement }: HTMLElement): boolean {
	for (let around = parentElement; around; around = around.parentElement) {
		const { overflowY } = getComputedStyle(around);
		const canScroll = around === ownerDocument.scrollingElement ? overflowY !== "hidden" : /auto|scroll/.test(overflowY);
		if (canScroll && around.scrollHeight - around.clientHeight > scrolledByMargins) {
			return true;
		}
	}
	return false;
}

/** On a page that scrolls, the wheel is the element's from a press on it to the next one elsewhere. */
export function listenToWheel(element: HTMLElement, signal: AbortSignal, onWheel: (event: WheelEvent) => void): void {
	let isChosen = false;
	const choose = ({ target }: Event) => {
		isChosen = target === element;
	};
	element.ownerDocument.addEventListener("pointerdown", choose, { signal, capture: true });
	const turn = (event: WheelEvent) => (isChosen || !IsInScrollingPage(element)) && onWheel(event);
	element.addEventListener("wheel", turn, { signal, passive: false });
}
