/** Set by the build. */
declare const KORVALE_BUILD_NUMBER: number | undefined;

/** Of two builds of the editor, the newer one has the higher number; versions change less often. 0 where nothing was built, as in tests. */
export const buildNumber = typeof KORVALE_BUILD_NUMBER === "undefined" ? 0 : KORVALE_BUILD_NUMBER;
