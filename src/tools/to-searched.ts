/** What searches compare: upper and lower case are alike, and archives from some systems write an "ü" as two characters. */
export const toSearched = (name: string): string => name.normalize().toLowerCase();
