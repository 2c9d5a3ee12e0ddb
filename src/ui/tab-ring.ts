/**
 * For elements that get the focus with each click, such as trees: browsers would show a focus ring after the next key. With this,
 * it only appears when the focus has moved by Tab.
 */
export const tabRing =
	"outline-none data-reached-by-tab:outline-2 data-reached-by-tab:-outline-offset-2 data-reached-by-tab:outline-ring data-reached-by-tab:outline-solid";

let wasTab = false;
const { document } = globalThis;
document?.addEventListener("keydown", ({ key }) => void (wasTab = key === "Tab"), true);
document?.addEventListener("pointerdown", () => void (wasTab = false), true);
document?.addEventListener("focusin", ({ target }) => (target as Element).toggleAttribute("data-reached-by-tab", wasTab));
document?.addEventListener("focusout", ({ target }) => (target as Element).removeAttribute("data-reached-by-tab"));
