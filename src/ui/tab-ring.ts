/**
 * For what takes the keyboard with each click, such as trees: browsers would draw their ring at the next key. It shows only when
 * Tab has led here.
 */
export const tabRing =
	"outline-none data-reached-by-tab:outline-2 data-reached-by-tab:-outline-offset-2 data-reached-by-tab:outline-ring data-reached-by-tab:outline-solid";

let wasTab = false;
const { document } = globalThis;
document?.addEventListener("keydown", ({ key }) => void (wasTab = key === "Tab"), true);
document?.addEventListener("pointerdown", () => void (wasTab = false), true);
document?.addEventListener("focusin", ({ target }) => (target as Element).toggleAttribute("data-reached-by-tab", wasTab));
document?.addEventListener("focusout", ({ target }) => (target as Element).removeAttribute("data-reached-by-tab"));
