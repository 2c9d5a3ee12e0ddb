import type { WindowBootstrap } from "../messages.ts";
import { bootstrapGlobal } from "../urls.ts";

/** What the main process gave this window; nothing in workers, in tests and in a browser that the user opened himself. */
export const bootstrap: WindowBootstrap | undefined = (globalThis as { [bootstrapGlobal]?: WindowBootstrap })[bootstrapGlobal];

// Code that is loaded later shares these globals and has no business with the window's secret.
delete (globalThis as { [bootstrapGlobal]?: WindowBootstrap })[bootstrapGlobal];

const documentId = globalThis.crypto.randomUUID();

/** Shown by every message of this page. */
export const credentials = bootstrap ? `${bootstrap.id}.${bootstrap.secret}/${documentId}` : "";
