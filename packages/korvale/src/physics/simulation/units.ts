/** Jolt uses metres: its tolerances, margins and speeds are made for objects of 0.1 to 10 metres. Scenes are in centimetres. */
export const metres = 0.01;
export const units = 100;

/** Milliseconds. After a pause, the page must not spend its next seconds on catching up: physics then runs slower than real time. */
export const maxFrameTime = 1000 / 6;
