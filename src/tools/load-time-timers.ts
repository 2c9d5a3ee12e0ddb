/*
 * The timers that the page started with. While a game plays, the page's own are replaced, and those started through them end with
 * the game: a notice would then never close, and a wait would never end. The editor's libraries use these, too: see
 * scripts/load-time-timers.ts.
 */
export const setTimeout = globalThis.setTimeout.bind(globalThis);
export const clearTimeout = globalThis.clearTimeout.bind(globalThis);
export const setInterval = globalThis.setInterval.bind(globalThis);
export const clearInterval = globalThis.clearInterval.bind(globalThis);
// Outside a page there are no frames.
export const requestAnimationFrame = (globalThis.requestAnimationFrame ?? setTimeout).bind(globalThis);
export const cancelAnimationFrame = (globalThis.cancelAnimationFrame ?? clearTimeout).bind(globalThis);
