/** Static bodies are not tested against each other. */
export const layers = { still: 0, moving: 1 };
