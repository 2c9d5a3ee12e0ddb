import { birthmark } from "../addresses.ts";
import type { WindowBirth } from "../messages.ts";

/** What the main process gave this window; nothing in workers, in tests and in a browser that the user opened himself. */
export const birth: WindowBirth | undefined = (globalThis as { [birthmark]?: WindowBirth })[birthmark];

// Code that is loaded later shares these globals and has no business with the window's secret.
delete (globalThis as { [birthmark]?: WindowBirth })[birthmark];

const documentId = globalThis.crypto.randomUUID();

/** Shown by every message of this page. */
export const credentials = birth ? `${birth.id}.${birth.secret}/${documentId}` : "";
