/** Jolt thinks in metres: its tolerances, margins and speeds are made for things of 0.1 to 10. Scenes are in centimetres. */
export const metres = 0.01;
export const units = 100;
