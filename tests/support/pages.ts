/** Every page module by its path, in one build: what they share exists once. */
export const pages: Record<string, () => Promise<unknown>> = import.meta.glob([
	"../../{src,packages/*/src}/**/*.page.{ts,tsx}",
	"!**/node_modules/**",
]);
