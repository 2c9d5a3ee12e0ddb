/** What went wrong, in words. Projects' own code can throw anything. */
export const reasonOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
