/**
 * For `onCloseAutoFocus` of menus, lists and popovers: gives the keyboard to an element, or else to who had it. If somebody else
 * has taken it meanwhile, such as a field whose click has closed the layer, or the next layer, they keep it.
 */
export function focusAfterLayer(event: Event, element?: HTMLElement | null): void {
	if (document.activeElement !== document.body) {
		event.preventDefault();
	} else if (element?.isConnected) {
		event.preventDefault();
		element.focus({ preventScroll: true });
	}
}
