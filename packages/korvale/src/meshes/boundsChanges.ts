/**
 * Counts up whenever the local bounds of any mesh may have changed. Whoever keeps boxes of many meshes looks here first,
 * and asks the meshes themselves only after a change.
 */
export const boundsChanges = { count: 0 };
