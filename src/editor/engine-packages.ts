/** File → exports, for the engine, its sibling packages and the runtime of games. New ones are included automatically. */
export const enginePackages = import.meta.glob<Record<string, unknown>>("../../packages/korvale*/src/index.ts", { eager: true });
