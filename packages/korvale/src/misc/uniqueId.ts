/** Two people who begin in the same millisecond should not get the same numbers either, since their scenes may be merged. */
let last = Date.now() * 1000 + Math.floor(Math.random() * 1000);

/** A number that no other object has, neither here nor in a scene that was saved earlier. */
export const NextUniqueId = (): number => ++last;
