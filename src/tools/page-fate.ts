/** What a page hears that is loaded because the one before it has died: it shows everything again, or only says what happened. */
export type PageFate = "was revived" | "rests";
