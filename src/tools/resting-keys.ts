/** In milliseconds. */
const longestRest = 1000;
let restUntil = 0;

/**
 * A dialog that was hardly seen has taken a click, which was meant for something behind it. The next keys would still edit what was
 * selected before.
 */
export function restKeys(): void {
	restUntil = performance.now() + longestRest;
	window.addEventListener("pointerdown", () => (restUntil = 0), { once: true, capture: true });
}

export const areKeysResting = (): boolean => performance.now() < restUntil;
