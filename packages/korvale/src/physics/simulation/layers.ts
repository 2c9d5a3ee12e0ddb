/** What never moves is not tried against its like. */
export const layers = { still: 0, moving: 1 };
