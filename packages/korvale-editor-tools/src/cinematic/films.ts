import type { AnimationGroup } from "korvale";

/** The animation groups that are cinematics. Whoever asks for them here doesn't bring their code into games that have none. */
export const films = new WeakSet<AnimationGroup>();
