/**
 * Increases whenever the local bounds of any mesh may have changed. Code that caches the bounds of many meshes checks this first,
 * and the meshes themselves only after a change.
 */
export const boundsChanges = { count: 0 };
